import { toBase64 } from '#services/crypto/encoding.ts'
import { generateDEK, generateSalt } from '#services/crypto/keys.ts'
import { wipe } from '#services/crypto/sodium.ts'
import { saveUserCache } from '../caches/user-cache.ts'
import { saveRemoteKeyMaterial } from './key-material.ts'
import {
  assertSignedInAs,
  KeyRequestRefused,
  requireAccessToken,
  requireFreshAccessToken,
} from './key-request-checks.ts'
import { fetchUserKeysFromSupabase, insertUserKeysToSupabase, KeyRowExistsError } from './key-row.ts'
import { unwrapDEKWithPassword, wrapForPassword } from './password-wrapper.ts'
import { getUnlockGeneration, setDEK } from './unlocked-key.ts'

/** Creates the encryption key of a new account, and unlocks the journal with it. */
export async function setUpEncryption(userId: string, email: string, password: string): Promise<void> {
  const generation = getUnlockGeneration()
  const accessToken = await requireFreshAccessToken(userId)
  const salt = toBase64(generateSalt())
  const dek = generateDEK()
  try {
    const wrapped_dek = await wrapForPassword(password, salt, dek, userId)
    await insertUserKeysToSupabase(userId, accessToken, wrapped_dek, salt)
    assertSetupCurrent(generation, userId)
    saveUserCache({ user_id: userId, email, wrapped_dek, salt, recovery_wrapped_dek: null, sync_crypto_version: 2 })
  } catch (error) {
    wipe(dek)
    if (error instanceof KeyRowExistsError) return unlockWithExistingKeys(userId, email, password, generation)
    throw error
  }
  setDEK(dek)
}

/**
 * Unlocks the journal with the keys that the account already has, if the password is right. This happens when an
 * earlier setup has stored the keys on the backend, but then the response was lost or the program crashed.
 */
async function unlockWithExistingKeys(
  userId: string,
  email: string,
  password: string,
  generation: number,
): Promise<void> {
  const remoteKeys = await fetchUserKeysFromSupabase(userId, requireAccessToken(userId))
  if (!remoteKeys) throw new Error('Setup failed')
  const dek = await unwrapDEKWithPassword(password, remoteKeys).catch(() => {
    throw new KeyRequestRefused(
      'This account already has an encryption password, perhaps chosen on another device. Enter that one.',
    )
  })
  try {
    assertSetupCurrent(generation, userId)
    saveRemoteKeyMaterial(userId, email, remoteKeys)
  } catch (error) {
    wipe(dek)
    throw error
  }
  setDEK(dek)
}

function assertSetupCurrent(generation: number, userId: string) {
  if (generation !== getUnlockGeneration()) throw new Error('Setup cancelled')
  assertSignedInAs(userId)
}
