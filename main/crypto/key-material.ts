/** Where the key row and this device's cache of it settle their differences. */

import { createLogger } from '#services/logging/logger.ts'
import { loadUserCache, saveUserCache, type UserCache, updateUserCache } from '../caches/user-cache.ts'
import { fetchAccessToken, requireAccessToken } from './checkpoints.ts'
import { fetchUserKeysFromSupabase, type UserKeysRecord } from './key-row.ts'

const log = createLogger('CryptoIPC')

/**
 * Writes the cache from a key row. Only what belongs to this device is kept, and only for the same account: a cache that
 * is new here has no `sync_crypto_version`, so the first unlock looks over the journal's stored ciphertext.
 */
export function saveRemoteKeyMaterial(userId: string, email: string, remoteKeys: UserKeysRecord): void {
  const present = loadUserCache()
  saveUserCache({
    user_id: userId,
    email,
    wrapped_dek: remoteKeys.wrapped_dek,
    salt: remoteKeys.salt,
    recovery_wrapped_dek: remoteKeys.recovery_wrapped_dek,
    ...(present?.user_id === userId && {
      unlock_mode: present.unlock_mode,
      require_manual_unlock_next: present.require_manual_unlock_next,
      sync_crypto_version: present.sync_crypto_version,
      replaced_keys: keepReplacedKeys(present, remoteKeys),
    }),
  })
}

function keepReplacedKeys(present: UserCache, remoteKeys: UserKeysRecord): UserCache['replaced_keys'] {
  const { wrapped_dek, salt, recovery_wrapped_dek, replaced_keys = [] } = present
  if (hasSameKeys(present, { ...remoteKeys, user_id: present.user_id })) return present.replaced_keys
  return [...replaced_keys, { wrapped_dek, salt, recovery_wrapped_dek }]
}

/** The keys that are cached now have opened the journal. A full disk only puts this off. */
export function forgetReplacedKeys(): void {
  try {
    if (loadUserCache()?.replaced_keys) updateUserCache({ replaced_keys: undefined })
  } catch (error) {
    log.warn('Replaced keys could not be forgotten', { error: String(error) })
  }
}

/** After sign-in on a device without a cache. False when the account has no keys yet. */
export async function restoreCacheFromRemote(userId: string, email: string): Promise<boolean> {
  const remoteKeys = await fetchUserKeysFromSupabase(userId, await fetchAccessToken(userId))
  requireAccessToken(userId) // or this device was signed out meanwhile, and would be somebody's again
  if (!remoteKeys) return false
  saveRemoteKeyMaterial(userId, email, remoteKeys)
  return true
}

/** For an unlock, which goes on with what this device has when the backend does not answer. */
export async function refreshExistingKeyMaterial(requested: boolean): Promise<void> {
  if (!requested) return
  try {
    await fetchExistingKeyMaterial()
  } catch (error) {
    log.warn('Remote key refresh failed; falling back to local cache', { error: String(error) })
  }
}

/**
 * The key row wins over the cache, so that a password or phrase changed on another device counts here. Whoever is about to
 * judge one for a request that needs the backend anyway has to know the row, or the right one would be called wrong.
 */
export async function fetchExistingKeyMaterial(): Promise<void> {
  const cache = loadUserCache()
  if (!cache) return
  const remoteKeys = await fetchUserKeysFromSupabase(cache.user_id, await fetchAccessToken(cache.user_id))
  if (!remoteKeys) {
    log.warn('Remote key refresh returned no user_keys row; keeping local cache')
    return
  }
  // Signed out or changed on this device while the row was on its way: then the row is the older of the two.
  const present = loadUserCache()
  if (!present || !hasSameKeys(present, cache)) return
  saveRemoteKeyMaterial(cache.user_id, cache.email, remoteKeys)
  if (!hasSameKeys(remoteKeys, cache)) log.info('Refreshed encryption key material changed on another device')
}

type KeyMaterial = Pick<UserCache, 'user_id' | 'wrapped_dek' | 'salt' | 'recovery_wrapped_dek'>

function hasSameKeys(a: KeyMaterial, b: KeyMaterial): boolean {
  return (
    a.user_id === b.user_id &&
    a.wrapped_dek === b.wrapped_dek &&
    a.salt === b.salt &&
    (a.recovery_wrapped_dek ?? null) === (b.recovery_wrapped_dek ?? null)
  )
}
