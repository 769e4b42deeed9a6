/**
 * Copies the account's encrypted keys from the backend into this device's user cache, so that the journal can be
 * unlocked without a connection.
 */

import { createLogger } from '#services/logging/logger.ts'
import { loadUserCache, saveUserCache, type UserCache, updateUserCache } from '../caches/user-cache.ts'
import { assertSignedInAs, requireFreshAccessToken } from './key-request-checks.ts'
import { fetchUserKeysFromSupabase, type UserKeysRecord } from './key-row.ts'

const log = createLogger('CryptoIPC')

/**
 * Stores the keys of an account in the user cache. If the cache already belongs to this account, its settings for this
 * device are kept. Otherwise, `sync_crypto_version` is left out, so that the first sync checks how the synced data is
 * encrypted.
 */
export function saveRemoteKeyMaterial(userId: string, email: string, remoteKeys: UserKeysRecord): void {
  const cache = loadUserCache()
  const isSameUser = cache?.user_id === userId
  saveUserCache({
    user_id: userId,
    email,
    wrapped_dek: remoteKeys.wrapped_dek,
    salt: remoteKeys.salt,
    recovery_wrapped_dek: remoteKeys.recovery_wrapped_dek,
    ...(isSameUser && {
      unlock_mode: cache.unlock_mode,
      require_manual_unlock_next: cache.require_manual_unlock_next,
      sync_crypto_version: cache.sync_crypto_version,
      replaced_keys: collectReplacedKeys(cache, remoteKeys),
    }),
  })
}

/**
 * Returns the account's old keys, which the cache keeps until newer keys have unlocked the journal. If the backend's
 * keys differ from the cached keys, the cached keys are now old, and are added to the list.
 */
function collectReplacedKeys(cache: UserCache, remoteKeys: UserKeysRecord): UserCache['replaced_keys'] {
  const hasNewKeys = !areKeysEqual(cache, { ...remoteKeys, user_id: cache.user_id })
  if (!hasNewKeys) return cache.replaced_keys
  const { wrapped_dek, salt, recovery_wrapped_dek, replaced_keys = [] } = cache
  return [...replaced_keys, { wrapped_dek, salt, recovery_wrapped_dek }]
}

/**
 * Deletes the previous keys from the cache. Call this when the current keys have unlocked the journal. If the cache
 * can't be written, the next unlock tries again.
 */
export function deleteReplacedKeys(): void {
  try {
    if (loadUserCache()?.replaced_keys) updateUserCache({ replaced_keys: undefined })
  } catch (error) {
    log.warn('Replaced keys could not be forgotten', { error: String(error) })
  }
}

/** Creates the user cache after sign-in on a new device. Returns false if the account has no keys yet. */
export async function restoreCacheFromRemote(userId: string, email: string): Promise<boolean> {
  const remoteKeys = await fetchUserKeysFromSupabase(userId, await requireFreshAccessToken(userId))
  assertSignedInAs(userId) // if the user has signed out in the meantime, the device must not get a cache again
  if (!remoteKeys) return false
  saveRemoteKeyMaterial(userId, email, remoteKeys)
  return true
}

/**
 * Updates the cached keys from the backend, if `requested`. Never throws: without a connection, the journal can still
 * be unlocked with the cached keys.
 */
export async function refreshExistingKeyMaterial(requested: boolean): Promise<void> {
  if (!requested) return
  try {
    await refreshCachedKeys()
  } catch (error) {
    log.warn('Remote key refresh failed; falling back to local cache', { error: String(error) })
  }
}

/**
 * Updates the cached keys from the backend, or throws an error. Requests that need the backend anyway call this before
 * they check a password or recovery phrase. If the user has changed the password on another device, the new password
 * would otherwise seem to be wrong.
 */
export async function refreshCachedKeys(): Promise<void> {
  const cache = loadUserCache()
  if (!cache) return
  const remoteKeys = await fetchUserKeysFromSupabase(cache.user_id, await requireFreshAccessToken(cache.user_id))
  if (!remoteKeys) {
    log.warn('Remote key refresh returned no user_keys row; keeping local cache')
    return
  }
  // The user may have signed out or changed the keys on this device in the meantime. The keys from the backend are then
  // outdated, so ignore them.
  const currentCache = loadUserCache()
  const hasCacheChanged = !currentCache || !areKeysEqual(currentCache, cache)
  if (hasCacheChanged) return
  saveRemoteKeyMaterial(cache.user_id, cache.email, remoteKeys)
  if (!areKeysEqual(remoteKeys, cache)) log.info('Refreshed encryption key material changed on another device')
}

type KeyMaterial = Pick<UserCache, 'user_id' | 'wrapped_dek' | 'salt' | 'recovery_wrapped_dek'>

function areKeysEqual(a: KeyMaterial, b: KeyMaterial): boolean {
  return (
    a.user_id === b.user_id &&
    a.wrapped_dek === b.wrapped_dek &&
    a.salt === b.salt &&
    (a.recovery_wrapped_dek ?? null) === (b.recovery_wrapped_dek ?? null)
  )
}
