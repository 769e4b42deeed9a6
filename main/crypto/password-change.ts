/**
 * Changes the password. Only the data-encryption key (DEK) is encrypted again, with the new password. The DEK itself
 * never changes, so the journal doesn't have to be encrypted again.
 */

import { toBase64 } from '#services/crypto/encoding.ts'
import { generateSalt } from '#services/crypto/keys.ts'
import { unwrapDEKWithRecoveryKey, wrapDEKWithRecoveryKey } from '#services/crypto/recovery-phrase.ts'
import { wipe } from '#services/crypto/sodium.ts'
import { getUnlockMode, loadUserCache, type UserCache, updateUserCache } from '../caches/user-cache.ts'
import { refreshCachedKeys } from './key-material.ts'
import {
  assertOperationCurrent,
  assertSignedInAs,
  KeyRequestRefused,
  requireAccessToken,
} from './key-request-checks.ts'
import { POSSIBLY_CHANGED_MESSAGE, updateUserKeysInSupabase } from './key-row.ts'
import { unwrapDEKWithPassword, wrapForPassword } from './password-wrapper.ts'
import { updateRememberedPassword } from './remembered-password.ts'
import { getUnlockGeneration, setDEK } from './unlocked-key.ts'

export async function changePassword(oldPassword: string, newPassword: string): Promise<void> {
  const generation = getUnlockGeneration()
  await refreshCachedKeys()
  const cache = loadUserCache()
  if (!cache) throw new KeyRequestRefused('No local encryption keys')
  const dek = await unwrapDEKWithPassword(oldPassword, cache).catch(() => {
    throw new KeyRequestRefused('Incorrect current password')
  })
  await replacePassword(cache, dek, newPassword, generation)
}

/** Sets a new password for a user who has forgotten the old one. The recovery phrase stays valid. */
export async function resetPasswordWithRecoveryKey(recoveryKey: string, newPassword: string): Promise<void> {
  const generation = getUnlockGeneration()
  await refreshCachedKeys()
  const cache = loadUserCache()
  if (!cache?.recovery_wrapped_dek) throw new KeyRequestRefused('No recovery key is set up for this device')
  const dek = unwrapWithRecoveryKey(recoveryKey, cache.recovery_wrapped_dek, cache.user_id)
  await replacePassword(cache, dek, newPassword, generation, recoveryKey)
}

function unwrapWithRecoveryKey(recoveryKey: string, wrapped: string, userId: string): Buffer {
  try {
    return unwrapDEKWithRecoveryKey(recoveryKey, wrapped, userId)
  } catch {
    // Don't change this message. The page recognises it, and asks for the phrase again.
    throw new KeyRequestRefused('Invalid recovery key')
  }
}

/**
 * Encrypts the data-encryption key (DEK) with a new password, and stores the result on the backend and on this device.
 * Unlocks the journal if it was locked.
 */
async function replacePassword(
  { user_id }: UserCache,
  dek: Buffer,
  newPassword: string,
  generation: number,
  recoveryKey?: string,
): Promise<void> {
  let newKeys: NewKeys
  try {
    newKeys = await wrapWithNewPassword(dek, user_id, newPassword, recoveryKey)
    await storeNewKeys(user_id, newKeys, generation)
  } catch (error) {
    wipe(dek)
    throw error
  }
  setDEK(dek)
  if (getUnlockMode() === 'remember_on_device') await updateRememberedPassword(newPassword, newKeys.wrapped_dek)
}

type NewKeys = Pick<UserCache, 'wrapped_dek' | 'salt' | 'recovery_wrapped_dek'>

/** Encrypts the journal's key (DEK) with the new password, and with the recovery phrase if the user has typed it. */
async function wrapWithNewPassword(
  dek: Buffer,
  userId: string,
  newPassword: string,
  recoveryKey?: string,
): Promise<NewKeys> {
  const salt = toBase64(generateSalt())
  const wrapped_dek = await wrapForPassword(newPassword, salt, dek, userId)
  if (!recoveryKey) return { wrapped_dek, salt }
  return { wrapped_dek, salt, recovery_wrapped_dek: wrapDEKWithRecoveryKey(recoveryKey, dek, userId) }
}

/**
 * Stores the new keys on the backend, and then in the user cache. Throws an error if the user locks the journal or
 * signs out in the meantime.
 */
async function storeNewKeys(userId: string, newKeys: NewKeys, generation: number): Promise<void> {
  assertOperationCurrent(generation, userId)
  await updateUserKeysInSupabase(userId, requireAccessToken(userId), newKeys)
  const hasTypedPhrase = newKeys.recovery_wrapped_dek !== undefined
  try {
    assertSignedInAs(userId)
    assertOperationCurrent(generation, userId)
    updateUserCache({ ...newKeys, ...(hasTypedPhrase && { require_manual_unlock_next: false }) })
  } catch {
    // The backend already has the keys for the new password, but this device could not store them. Tell the user that
    // the old password may no longer work.
    throw new KeyRequestRefused(POSSIBLY_CHANGED_MESSAGE)
  }
}
