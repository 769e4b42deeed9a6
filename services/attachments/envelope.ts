/**
 * Encrypts and decrypts images. The encrypted form is called an envelope, and is the same on the disk and on the
 * backend. It consists of:
 *
 * - the header: the letters "OVAT" and a version byte. The header isn't encrypted, but decryption fails if it was
 *   changed.
 * - a random nonce.
 * - the encrypted image with its authentication tag.
 *
 * Never change the format of version 1, because old images must stay readable for decades.
 */

import { deriveAttachmentKey } from '../crypto/keys.ts'
import { decryptXChaCha20, encryptXChaCha20, NONCE_BYTES, randomBytes, TAG_BYTES, wipe } from '../crypto/sodium.ts'

export const ATTACHMENT_ENCRYPTION_VERSION = 1
export const MAX_ATTACHMENT_PLAINTEXT_BYTES = 5 * 1024 * 1024
/** Sync refuses to upload or download larger files. */
export const MAX_ATTACHMENT_ENVELOPE_BYTES = MAX_ATTACHMENT_PLAINTEXT_BYTES + 64

const MAGIC = Buffer.from('OVAT', 'ascii')
const HEADER = Buffer.from([...MAGIC, ATTACHMENT_ENCRYPTION_VERSION])
const HEADER_BYTES = HEADER.length
const MIN_ENVELOPE_BYTES = HEADER_BYTES + NONCE_BYTES + TAG_BYTES

export function encryptAttachmentBytes(plaintext: Buffer, dek: Buffer): Buffer {
  const nonce = randomBytes(NONCE_BYTES)
  const key = deriveAttachmentKey(dek)
  try {
    return Buffer.concat([HEADER, nonce, encryptXChaCha20(plaintext, key, nonce, HEADER)])
  } finally {
    wipe(key)
  }
}

/** Throws if the length or the header is wrong. Only decrypting shows whether the contents have been changed. */
export function validateEnvelope(envelope: Buffer): void {
  if (envelope.length < MIN_ENVELOPE_BYTES) throw new Error('Encrypted attachment envelope is truncated')
  if (!envelope.subarray(0, MAGIC.length).equals(MAGIC)) {
    throw new Error('Encrypted attachment envelope has an invalid header')
  }
  if (envelope[MAGIC.length] !== ATTACHMENT_ENCRYPTION_VERSION) {
    throw new Error('Encrypted attachment envelope version is unsupported')
  }
}

export function decryptAttachmentBytes(envelope: Buffer, dek: Buffer): Buffer {
  validateEnvelope(envelope)
  const header = envelope.subarray(0, HEADER_BYTES)
  const nonce = envelope.subarray(HEADER_BYTES, HEADER_BYTES + NONCE_BYTES)
  const key = deriveAttachmentKey(dek)
  try {
    return decryptXChaCha20(envelope.subarray(HEADER_BYTES + NONCE_BYTES), key, nonce, header)
  } catch {
    throw new Error('Encrypted attachment failed authentication')
  } finally {
    wipe(key)
  }
}
