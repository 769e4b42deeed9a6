/**
 * The only module that calls libsodium. Its functions take and return keys as buffers, because callers can wipe a
 * buffer. JavaScript copies strings as it likes, so a key in a string could stay in memory.
 */

import sodium from 'sodium-native'
import { MEMLIMIT_MODERATE, OPSLIMIT_MODERATE } from './constants.ts'

export const KEY_BYTES = 32
export const SALT_BYTES = 16
export const NONCE_BYTES = 24
export const TAG_BYTES = 16

export function randomBytes(length: number): Buffer {
  const bytes = Buffer.alloc(length)
  sodium.randombytes_buf(bytes)
  return bytes
}

export function wipe(bytes: Buffer): void {
  sodium.sodium_memzero(bytes)
}

/** Encrypts with XChaCha20-Poly1305. Returns the ciphertext, followed by its authentication tag. */
export function encryptXChaCha20(plaintext: Buffer, key: Buffer, nonce: Buffer, additionalData: Buffer): Buffer {
  const ciphertext = Buffer.alloc(plaintext.length + TAG_BYTES)
  sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(ciphertext, plaintext, additionalData, null, nonce, key)
  return ciphertext
}

/** Decrypts XChaCha20-Poly1305. Throws an error if the key or the associated data is wrong, or any bit has changed. */
export function decryptXChaCha20(ciphertext: Buffer, key: Buffer, nonce: Buffer, additionalData: Buffer): Buffer {
  const plaintext = Buffer.alloc(ciphertext.length - TAG_BYTES)
  sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(plaintext, null, ciphertext, additionalData, nonce, key)
  return plaintext
}

/**
 * Decrypts data that old versions of the program have encrypted with XSalsa20-Poly1305. The authentication tag comes
 * before the encrypted data.
 */
export function decryptSecretbox(ciphertext: Buffer, key: Buffer, nonce: Buffer): Buffer {
  const plaintext = Buffer.alloc(ciphertext.length - TAG_BYTES)
  if (!sodium.crypto_secretbox_open_easy(plaintext, ciphertext, nonce, key)) throw new Error('could not verify data')
  return plaintext
}

export function deriveSubkey(key: Buffer, id: number, context: string): Buffer {
  const subkey = Buffer.alloc(KEY_BYTES)
  sodium.crypto_kdf_derive_from_key(subkey, id, Buffer.from(context, 'ascii'), key)
  return subkey
}

/** Derives a key with Argon2id. This takes half a second and 256 MiB, so libsodium does it in another thread. */
export async function deriveKeyFromPassword(password: string, salt: Buffer): Promise<Buffer> {
  const key = Buffer.alloc(KEY_BYTES)
  const passwordBytes = Buffer.from(password, 'utf8')
  try {
    await new Promise<void>((resolve, reject) => {
      sodium.crypto_pwhash_async(
        key,
        passwordBytes,
        salt,
        OPSLIMIT_MODERATE,
        MEMLIMIT_MODERATE,
        sodium.crypto_pwhash_ALG_ARGON2ID13,
        (error) => (error ? reject(error) : resolve()),
      )
    })
    return key
  } finally {
    wipe(passwordBytes)
  }
}
