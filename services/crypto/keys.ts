/**
 * The keys of a journal. One random data-encryption key, the DEK, protects everything. It is stored only wrapped:
 * under a key made from the password, and under the recovery phrase if there is one. The keys of the database and of
 * the images are derived from it.
 *
 * Whoever gets a key from here wipes it after use.
 */

import { ATTACHMENT_KEY_CONTEXT, ATTACHMENT_SUBKEY_ID, DATABASE_KEY_CONTEXT, DATABASE_SUBKEY_ID } from './constants.ts'
import { decryptEnvelope, encryptBytesV2, type WrappingPurpose, wrappingAAD } from './envelope.ts'
import { deriveSubkey, hashPassword, KEY_BYTES, randomBytes, SALT_BYTES, wipe } from './sodium.ts'

export function generateSalt(): Buffer {
  return randomBytes(SALT_BYTES)
}

export function generateDEK(): Buffer {
  return randomBytes(KEY_BYTES)
}

/** The password counts exactly as typed: trimming or normalising it would lock out whoever used such a password. */
export function deriveKEK(password: string, salt: Buffer): Promise<Buffer> {
  return hashPassword(password, salt)
}

export function wrapDEK(kek: Buffer, dek: Buffer, userId: string, purpose: WrappingPurpose): string {
  if (dek.length !== KEY_BYTES) throw new Error('[Crypto] Invalid DEK length')
  return encryptBytesV2(dek, kek, wrappingAAD(userId, purpose))
}

export function unwrapDEK(kek: Buffer, wrapped: string, userId: string, purpose: WrappingPurpose): Buffer {
  const dek = decryptEnvelope(wrapped, kek, wrappingAAD(userId, purpose))
  if (dek.length !== KEY_BYTES) {
    wipe(dek)
    throw new Error('[Crypto] Invalid DEK length')
  }
  return dek
}

/** The passphrase of the database file, as text: 64 lower-case hexadecimal characters. */
export function deriveDatabaseKeyHex(dek: Buffer): string {
  const key = deriveSubkey(dek, DATABASE_SUBKEY_ID, DATABASE_KEY_CONTEXT)
  try {
    return key.toString('hex')
  } finally {
    wipe(key)
  }
}

export function deriveAttachmentKey(dek: Buffer): Buffer {
  return deriveSubkey(dek, ATTACHMENT_SUBKEY_ID, ATTACHMENT_KEY_CONTEXT)
}
