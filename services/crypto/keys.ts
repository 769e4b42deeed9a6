/**
 * Creates and derives the keys of a journal:
 *
 * - The data-encryption key (DEK) is random and encrypts everything. The keys of the database and the images are
 *   derived from it.
 * - The key-encryption key (KEK) is derived from the password.
 *
 * The DEK is only stored "wrapped", which means encrypted: once with the KEK, and once more with the recovery phrase if
 * there is one.
 *
 * Callers must wipe the keys that these functions return as soon as they don't need them any more.
 */

import { ATTACHMENT_KEY_CONTEXT, ATTACHMENT_SUBKEY_ID, DATABASE_KEY_CONTEXT, DATABASE_SUBKEY_ID } from './constants.ts'
import { decryptEnvelope, encryptBytesV2, type WrappingPurpose, wrappingAAD } from './envelope.ts'
import { deriveKeyFromPassword, deriveSubkey, KEY_BYTES, randomBytes, SALT_BYTES, wipe } from './sodium.ts'

export function generateSalt(): Buffer {
  return randomBytes(SALT_BYTES)
}

export function generateDEK(): Buffer {
  return randomBytes(KEY_BYTES)
}

/**
 * Derives the key-encryption key from the password, exactly as it was typed. Never trim or normalise the password.
 * Otherwise, users whose password ends with a space or has accented letters could be locked out.
 */
export function deriveKEK(password: string, salt: Buffer): Promise<Buffer> {
  return deriveKeyFromPassword(password, salt)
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

/** Returns the key of the database file as 64 hexadecimal characters in lower case. */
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
