/**
 * A new password wraps the same key anew. The key itself never changes, so nothing that was written has to be encrypted
 * again.
 */

import { toBase64 } from '#services/crypto/encoding.ts'
import { generateSalt } from '#services/crypto/keys.ts'
import { unwrapDEKWithRecoveryKey, wrapDEKWithRecoveryKey } from '#services/crypto/recovery-phrase.ts'
import { wipe } from '#services/crypto/sodium.ts'
import { getUnlockMode, loadUserCache, type UserCache, updateUserCache } from '../caches/user-cache.ts'
import { assertOperationCurrent, KeyRequestRefused, requireAccessToken } from './checkpoints.ts'
import { fetchExistingKeyMaterial } from './key-material.ts'
import { updateUserKeysInSupabase } from './key-row.ts'
import { unwrapWithPassword, wrapForPassword } from './password-wrapper.ts'
import { renewRememberedPassword } from './remembered-password.ts'
import { getUnlockGeneration, setDEK } from './unlocked-key.ts'

export async function changePassword(oldPassword: string, newPassword: string): Promise<void> {
  const generation = getUnlockGeneration()
  await fetchExistingKeyMaterial()
  const cache = loadUserCache()
  if (!cache) throw new KeyRequestRefused('No local encryption keys')
  const dek = await unwrapWithPassword(oldPassword, cache).catch(() => {
    throw new KeyRequestRefused('Incorrect current password')
  })
  await replacePassword(cache, dek, newPassword, generation)
}

/** For a forgotten password. The phrase goes on working afterwards. */
export async function resetPasswordWithRecoveryKey(recoveryKey: string, newPassword: string): Promise<void> {
  const generation = getUnlockGeneration()
  await fetchExistingKeyMaterial()
  const cache = loadUserCache()
  if (!cache?.recovery_wrapped_dek) throw new KeyRequestRefused('No recovery key is set up for this device')
  const dek = openWithPhrase(recoveryKey, cache.recovery_wrapped_dek, cache.user_id)
  await replacePassword(cache, dek, newPassword, generation, recoveryKey)
}

function openWithPhrase(recoveryKey: string, wrapped: string, userId: string): Buffer {
  try {
    return unwrapDEKWithRecoveryKey(recoveryKey, wrapped, userId)
  } catch {
    // The window goes back to the phrase when it reads exactly this.
    throw new KeyRequestRefused('Invalid recovery key')
  }
}

/** Afterwards this device holds the key, whether it was locked before or not. */
async function replacePassword(
  { user_id }: UserCache,
  dek: Buffer,
  newPassword: string,
  generation: number,
  recoveryKey?: string,
): Promise<void> {
  const salt = toBase64(generateSalt())
  let wrapped_dek: string
  try {
    wrapped_dek = await wrapForPassword(newPassword, salt, dek, user_id)
    const keys = {
      wrapped_dek,
      salt,
      ...(recoveryKey && { recovery_wrapped_dek: wrapDEKWithRecoveryKey(recoveryKey, dek, user_id) }),
    }
    assertOperationCurrent(generation, user_id)
    await updateUserKeysInSupabase(user_id, requireAccessToken(user_id), keys)
    requireAccessToken(user_id)
    assertOperationCurrent(generation, user_id)
    updateUserCache({ ...keys, ...(recoveryKey && { require_manual_unlock_next: false }) })
  } catch (error) {
    wipe(dek)
    throw error
  }
  setDEK(dek)
  if (getUnlockMode() === 'remember_on_device') await renewRememberedPassword(newPassword, wrapped_dek)
}
