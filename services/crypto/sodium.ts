/**
 * The one owner of libsodium. Everything here works on buffers of the caller, so keys can really be wiped: copies
 * that JavaScript makes behind the scenes would stay in memory.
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

/** XChaCha20-Poly1305: the ciphertext followed by its tag. */
export function seal(plaintext: Buffer, key: Buffer, nonce: Buffer, additionalData: Buffer): Buffer {
  const sealed = Buffer.alloc(plaintext.length + TAG_BYTES)
  sodium.crypto_aead_xchacha20poly1305_ietf_encrypt(sealed, plaintext, additionalData, null, nonce, key)
  return sealed
}

/** The inverse of `seal`; throws when the key, the associated data or a single bit is another one. */
export function open(sealed: Buffer, key: Buffer, nonce: Buffer, additionalData: Buffer): Buffer {
  const plaintext = Buffer.alloc(sealed.length - TAG_BYTES)
  sodium.crypto_aead_xchacha20poly1305_ietf_decrypt(plaintext, null, sealed, additionalData, nonce, key)
  return plaintext
}

/** Opens XSalsa20-Poly1305 with the tag in front, the form of data from before the present envelope. */
export function openSecretbox(box: Buffer, key: Buffer, nonce: Buffer): Buffer {
  const plaintext = Buffer.alloc(box.length - TAG_BYTES)
  if (!sodium.crypto_secretbox_open_easy(plaintext, box, nonce, key)) throw new Error('could not verify data')
  return plaintext
}

export function deriveSubkey(key: Buffer, id: number, context: string): Buffer {
  const subkey = Buffer.alloc(KEY_BYTES)
  sodium.crypto_kdf_derive_from_key(subkey, id, Buffer.from(context, 'ascii'), key)
  return subkey
}

/** Argon2id takes about half a second and 256 MiB, so it runs on a thread of its own. */
export async function hashPassword(password: string, salt: Buffer): Promise<Buffer> {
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
