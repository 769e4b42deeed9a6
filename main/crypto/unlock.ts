import { isV2Envelope } from '#services/crypto/envelope.ts'
import { unwrapDEK, wrapDEK } from '#services/crypto/keys.ts'
import { wipe } from '#services/crypto/sodium.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { AutoUnlockResult } from '#shared/bridge/crypto.ts'
import { getAppState, getStoredAccessToken, recomputeAppState } from '../app-state/app-state.ts'
import {
  getUnlockMode,
  isRequireManualUnlockNext,
  loadUserCache,
  setRequireManualUnlockNext,
  type UserCache,
  updateUserCache,
} from '../caches/user-cache.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { refreshExistingKeyMaterial } from './key-material.ts'
import { assertOperationCurrent, KeyRequestRefused } from './key-request-checks.ts'
import { upgradePasswordWrapper } from './key-row.ts'
import { withPasswordKey } from './password-wrapper.ts'
import { clearRememberedPassword, hasRememberedPassword, updateRememberedPassword } from './remembered-password.ts'
import { pickProvider } from './unlock-providers.ts'
import { clearDEK, getUnlockGeneration, isUnlocked, setDEK } from './unlocked-key.ts'

const log = createLogger('CryptoIPC')

/**
 * Unlocks the journal, or throws an error if the password is wrong.
 *
 * Deriving a key from the password takes half a second. Meanwhile, `runningKeyRefresh` can update the cached keys from
 * the backend. If this brings a new salt, because the password was changed on another device, the key is derived again.
 */
export async function performUnlockWithPassword(password: string, runningKeyRefresh?: Promise<void>): Promise<void> {
  const { user_id, salt } = requireUserCache()
  const generation = getUnlockGeneration()
  assertNoOtherUserSignedIn(user_id)

  const hasSaltChanged = await withPasswordKey(password, salt, async (kek) => {
    await runningKeyRefresh
    assertOperationCurrent(generation, user_id)
    const refreshedCache = requireUserCache()
    if (refreshedCache.salt !== salt) return true
    await unlockWithPasswordKey(kek, password, refreshedCache, generation)
    return false
  })
  if (hasSaltChanged) await performUnlockWithPassword(password)
}

/**
 * Decrypts the journal's key with `kek`, which was derived from the password. Then unlocks the journal with the
 * decrypted key.
 */
async function unlockWithPasswordKey(kek: Buffer, password: string, cache: UserCache, generation: number) {
  const dek = unwrapDEK(kek, cache.wrapped_dek, cache.user_id, 'password')
  try {
    await upgradeLegacyWrapper(cache, kek, dek, generation)
    assertOperationCurrent(generation, cache.user_id)
    assertNoOtherUserSignedIn(cache.user_id)
  } catch (error) {
    wipe(dek)
    throw error
  }
  setDEK(dek)
  // Don't await anything between `setDEK` and this call. If the user locked the journal in the meantime, the call would
  // clear the flag that the lock has set.
  clearManualUnlockFlag()
  storeOrClearRememberedPassword(password)
}

function requireUserCache(): UserCache {
  const cache = loadUserCache()
  if (cache) return cache
  throw new KeyRequestRefused('No local encryption keys. Sign in while online to unlock on this device.')
}

/**
 * Lets this device unlock the journal automatically again after the user has typed the password. If the disk is full,
 * the journal is unlocked anyway, and the next start asks for the password once more.
 */
function clearManualUnlockFlag() {
  try {
    if (isRequireManualUnlockNext()) setRequireManualUnlockNext(false)
  } catch (error) {
    log.warn('Manual unlock flag could not be cleared', { error: String(error) })
  }
}

/**
 * Stores the typed password or deletes the stored one, as the user has chosen for this device. If there are
 * `replaced_keys`, the password was changed on another device. The new password must then replace the stored one, or
 * each start would ask for it.
 */
function storeOrClearRememberedPassword(password: string) {
  const { wrapped_dek, replaced_keys } = requireUserCache()
  const mode = getUnlockMode()
  if (mode === 'always_ask') clearRememberedPassword()
  const mustStorePassword = mode === 'remember_on_device' && (replaced_keys || !hasRememberedPassword())
  if (mustStorePassword) void updateRememberedPassword(password, wrapped_dek)
}

/**
 * Throws an error if another user is signed in. It is fine if nobody is signed in, which can happen without a
 * connection.
 */
function assertNoOtherUserSignedIn(userId: string) {
  const signedInUserId = getSessionTokenService().getUserId()
  if (signedInUserId && signedInUserId !== userId) throw new Error('Account mismatch')
}

/**
 * Encrypts the journal's key again if it is stored in the legacy format, which isn't bound to an account. A failure
 * doesn't matter: the old format still works, and the next unlock tries again.
 */
async function upgradeLegacyWrapper(cache: UserCache, kek: Buffer, dek: Buffer, generation: number): Promise<void> {
  try {
    if (isV2Envelope(cache.wrapped_dek)) return
    const accessToken = getStoredAccessToken()
    const canReachBackend = getAppState().capabilities.canUseAuth
    if (!accessToken || !canReachBackend) return
    const wrapped_dek = wrapDEK(kek, dek, cache.user_id, 'password')
    const isUpgraded = await upgradePasswordWrapper(
      cache.user_id,
      accessToken,
      cache.wrapped_dek,
      cache.salt,
      wrapped_dek,
    )
    assertOperationCurrent(generation, cache.user_id)
    if (isUpgraded) {
      cacheUpgradedWrapper(cache, wrapped_dek)
    } else {
      // Nothing was upgraded, because another device has changed the password or already upgraded the key. So update
      // the cached keys from the backend.
      await refreshExistingKeyMaterial(true)
    }
  } catch (error) {
    log.warn('Wrapper upgrade deferred; keeping usable cached keys', { error: String(error) })
  }
}

/** Stores the upgraded key in the user cache, unless the cache has got other keys in the meantime. */
function cacheUpgradedWrapper(oldCache: UserCache, wrapped_dek: string): void {
  const currentCache = loadUserCache()
  const hasSameKeys = currentCache?.wrapped_dek === oldCache.wrapped_dek && currentCache.salt === oldCache.salt
  if (hasSameKeys) updateUserCache({ wrapped_dek })
}

/** Unlocks the journal with the stored password, if this device remembers it. */
export async function autoUnlock(refreshFromRemote: boolean): Promise<AutoUnlockResult> {
  if (isUnlocked()) return { success: true, tried: false, reason: 'already_unlocked' }
  if (!loadUserCache()) return { success: false, tried: false, reason: 'no_cache' }

  const provider = await pickProvider()
  if (provider.kind === 'prompt') return { success: false, tried: false, reason: 'prompt_required' }
  const password = await provider.obtainPassword()
  if (password === null) return { success: false, tried: true, reason: 'provider_unavailable' }
  // Refresh the keys only after a stored password was found. Refreshing can take half a minute in a bad network, and a
  // user who has to type the password shouldn't wait for it.
  await refreshExistingKeyMaterial(refreshFromRemote)
  // In the meantime, the user may have unlocked the journal and locked it again.
  if (isRequireManualUnlockNext()) return { success: false, tried: true, reason: 'prompt_required' }

  try {
    await performUnlockWithPassword(password)
    return { success: true, tried: true }
  } catch (error) {
    log.warn('Auto-unlock password rejected — stored credential is stale', {
      provider: provider.kind,
      error: String(error),
    })
    clearRememberedPassword()
    setRequireManualUnlockNext(true)
    return { success: false, tried: true, reason: 'password_rejected' }
  }
}

/** Locks the journal. The next unlock needs a typed password, even if this device remembers it. */
export function lockJournal(): void {
  try {
    setRequireManualUnlockNext(true)
  } finally {
    // If the disk is full, the flag can't be stored. The key must still be wiped.
    clearDEK()
    recomputeAppState()
  }
}
