/**
 * How an image is kept, on disk and on the backend alike: four letters and a version, which the encryption vouches for,
 * then a nonce and the sealed image. None of it may ever change for version 1: old images have to open in decades.
 */

import { deriveAttachmentKey } from '../crypto/keys.ts'
import { NONCE_BYTES, open, randomBytes, seal, TAG_BYTES, wipe } from '../crypto/sodium.ts'

export const ATTACHMENT_ENCRYPTION_VERSION = 1
export const MAX_ATTACHMENT_PLAINTEXT_BYTES = 5 * 1024 * 1024
/** Sync carries no larger file. */
export const MAX_ATTACHMENT_ENVELOPE_BYTES = MAX_ATTACHMENT_PLAINTEXT_BYTES + 64

const MAGIC = Buffer.from('OVAT', 'ascii')
const HEADER = Buffer.from([...MAGIC, ATTACHMENT_ENCRYPTION_VERSION])
const HEADER_BYTES = HEADER.length
const MIN_ENVELOPE_BYTES = HEADER_BYTES + NONCE_BYTES + TAG_BYTES

export function encryptAttachmentBytes(plaintext: Buffer, dek: Buffer): Buffer {
  const nonce = randomBytes(NONCE_BYTES)
  const key = deriveAttachmentKey(dek)
  try {
    return Buffer.concat([HEADER, nonce, seal(plaintext, key, nonce, HEADER)])
  } finally {
    wipe(key)
  }
}

/** Says what is wrong with the form. Whether it is genuine, only opening it tells. */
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
    return open(envelope.subarray(HEADER_BYTES + NONCE_BYTES), key, nonce, header)
  } catch {
    throw new Error('Encrypted attachment failed authentication')
  } finally {
    wipe(key)
  }
}
