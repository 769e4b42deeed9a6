import { toBase64 } from '#services/crypto/encoding.ts'
import { generateDEK, generateSalt } from '#services/crypto/keys.ts'
import { wipe } from '#services/crypto/sodium.ts'
import { saveUserCache } from '../caches/user-cache.ts'
import { fetchAccessToken, KeyRequestRefused, requireAccessToken } from './checkpoints.ts'
import { saveRemoteKeyMaterial } from './key-material.ts'
import { fetchUserKeysFromSupabase, insertUserKeysToSupabase, KeyRowExistsError } from './key-row.ts'
import { unwrapWithPassword, wrapForPassword } from './password-wrapper.ts'
import { getUnlockGeneration, setDEK } from './unlocked-key.ts'

/** Gives a new account its key. Afterwards this device holds it. */
export async function setUpEncryption(userId: string, email: string, password: string): Promise<void> {
  const generation = getUnlockGeneration()
  const accessToken = await fetchAccessToken(userId)
  const salt = toBase64(generateSalt())
  const dek = generateDEK()
  try {
    const wrapped_dek = await wrapForPassword(password, salt, dek, userId)
    await insertUserKeysToSupabase(userId, accessToken, wrapped_dek, salt)
    assertSetupCurrent(generation, userId)
    saveUserCache({ user_id: userId, email, wrapped_dek, salt, recovery_wrapped_dek: null, sync_crypto_version: 2 })
  } catch (error) {
    wipe(dek)
    if (error instanceof KeyRowExistsError) return adoptExistingKeys(userId, email, password, generation)
    throw error
  }
  setDEK(dek)
}

/**
 * The account has keys already: an answer that was lost, or a crash after the row was written, must not refuse every
 * later try. The password that opens them proves that they are this person's.
 */
async function adoptExistingKeys(userId: string, email: string, password: string, generation: number): Promise<void> {
  const remoteKeys = await fetchUserKeysFromSupabase(userId, requireAccessToken(userId))
  if (!remoteKeys) throw new Error('Setup failed')
  const dek = await unwrapWithPassword(password, remoteKeys).catch(() => {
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
  requireAccessToken(userId)
}
