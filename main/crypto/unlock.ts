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
import { assertOperationCurrent, KeyRequestRefused } from './checkpoints.ts'
import { refreshExistingKeyMaterial } from './key-material.ts'
import { upgradePasswordWrapper } from './key-row.ts'
import { withPasswordKey } from './password-wrapper.ts'
import { clearRememberedPassword, hasRememberedPassword, renewRememberedPassword } from './remembered-password.ts'
import { pickProvider } from './unlock-providers.ts'
import { clearDEK, getUnlockGeneration, isUnlocked, setDEK } from './unlocked-key.ts'

const log = createLogger('CryptoIPC')

/**
 * To derive the key of a password takes half a second. Meanwhile the cached keys may be refreshed, and hardly ever turn out
 * to have got another salt.
 */
export async function performUnlockWithPassword(password: string, refreshed?: Promise<void>): Promise<void> {
  const { user_id, salt } = requireUserCache()
  const generation = getUnlockGeneration()
  assertNoOtherAccount(user_id)

  const isOutdated = await withPasswordKey(password, salt, async (kek) => {
    await refreshed
    assertOperationCurrent(generation, user_id)
    const cache = requireUserCache()
    if (cache.salt !== salt) return true
    const dek = unwrapDEK(kek, cache.wrapped_dek, cache.user_id, 'password')
    try {
      await upgradeLegacyWrapper(cache, kek, dek, generation)
      assertOperationCurrent(generation, cache.user_id)
      assertNoOtherAccount(cache.user_id)
    } catch (error) {
      wipe(dek)
      throw error
    }
    setDEK(dek)
    // In the same turn of the event loop, so that no lock comes between the key and the flag.
    allowAutomaticUnlock()
    rememberAsChosen(password)
    return false
  })
  if (isOutdated) await performUnlockWithPassword(password)
}

function requireUserCache(): UserCache {
  const cache = loadUserCache()
  if (cache) return cache
  throw new KeyRequestRefused('No local encryption keys. Sign in while online to unlock on this device.')
}

/** On a full disk the journal opens all the same, and the next start asks for the password once more. */
function allowAutomaticUnlock() {
  try {
    if (isRequireManualUnlockNext()) setRequireManualUnlockNext(false)
  } catch (error) {
    log.warn('Manual unlock flag could not be cleared', { error: String(error) })
  }
}

/** A password that was changed on another device is remembered here again, or this device would ask for it at every start. */
function rememberAsChosen(password: string) {
  const { wrapped_dek, replaced_keys } = requireUserCache()
  const mode = getUnlockMode()
  if (mode === 'always_ask') clearRememberedPassword()
  if (mode === 'remember_on_device' && (replaced_keys || !hasRememberedPassword())) {
    void renewRememberedPassword(password, wrapped_dek)
  }
}

/** Offline nobody is signed in, and the cached account alone decides. */
function assertNoOtherAccount(userId: string) {
  const signedIn = getSessionTokenService().getUserId()
  if (signedIn && signedIn !== userId) throw new Error('Account mismatch')
}

/** Old wrappers don't say whose they are. They open all the same, so a failure only puts this off to the next unlock. */
async function upgradeLegacyWrapper(cache: UserCache, kek: Buffer, dek: Buffer, generation: number): Promise<void> {
  try {
    const accessToken = getStoredAccessToken()
    if (!accessToken || !getAppState().capabilities.canUseAuth || isV2Envelope(cache.wrapped_dek)) return
    const wrapped_dek = wrapDEK(kek, dek, cache.user_id, 'password')
    const upgraded = await upgradePasswordWrapper(
      cache.user_id,
      accessToken,
      cache.wrapped_dek,
      cache.salt,
      wrapped_dek,
    )
    assertOperationCurrent(generation, cache.user_id)
    // Another device has changed the password or upgraded the row already.
    if (!upgraded) return await refreshExistingKeyMaterial(true)
    const present = loadUserCache()
    if (present?.wrapped_dek === cache.wrapped_dek && present.salt === cache.salt) updateUserCache({ wrapped_dek })
  } catch (error) {
    log.warn('Wrapper upgrade deferred; keeping usable cached keys', { error: String(error) })
  }
}

/** Opens the journal without asking anyone, if this device may. */
export async function autoUnlock(refreshFromRemote: boolean): Promise<AutoUnlockResult> {
  if (isUnlocked()) return { success: true, tried: false, reason: 'already_unlocked' }
  if (!loadUserCache()) return { success: false, tried: false, reason: 'no_cache' }

  const provider = await pickProvider()
  if (provider.kind === 'prompt') return { success: false, tried: false, reason: 'prompt_required' }
  const password = await provider.obtainPassword()
  if (password === null) return { success: false, tried: true, reason: 'provider_unavailable' }
  // Not before: in a network that answers nothing it takes half a minute, and who has to type the password refreshes them then.
  await refreshExistingKeyMaterial(refreshFromRemote)
  // Meanwhile the user may have unlocked the journal, and locked it again.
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

/** The journal stays shut until a password is typed, also on a device that remembers it. */
export function lockJournal(): void {
  try {
    setRequireManualUnlockNext(true)
  } finally {
    // On a full disk the flag can't be kept, but the key must go all the same.
    clearDEK()
    recomputeAppState()
  }
}
