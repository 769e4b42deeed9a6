/**
 * The envelope: the text format of encrypted keys and synced fields.
 *
 *     "OV2:" + base64( nonce of 24 bytes | ciphertext | tag of 16 bytes )
 *
 * Each envelope belongs to one user and one purpose, and the envelope of a field also to one record. User, purpose and
 * record are the "associated data" (AAD) of the encryption. They aren't stored in the envelope, but decryption fails
 * without them. So nobody can copy an encrypted field into another record, or an encrypted key into another account.
 */

import { PRODUCT_LABEL, PURPOSE_LABELS } from './constants.ts'
import { decodeByteaHex, fromBase64, toBase64 } from './encoding.ts'
import {
  decryptSecretbox,
  decryptXChaCha20,
  encryptXChaCha20,
  KEY_BYTES,
  NONCE_BYTES,
  randomBytes,
  TAG_BYTES,
} from './sodium.ts'

const V2_PREFIX = 'OV2:'
const FORMAT_VERSION = 2

export type WrappingPurpose = 'password' | 'recovery'

/** Identifies an encrypted field. The field can only be decrypted with the same values. */
export interface FieldEncryptionContext {
  userId: string
  tableName: string
  recordId: string
  fieldName: string
}

/** Encodes the associated data of an encrypted text. The text can only be decrypted with the same associated data. */
export function aad(parts: (string | number)[]): Buffer {
  const isComplete = parts.every((part) => typeof part === 'number' || isNonEmptyText(part))
  if (!isComplete) throw new Error('[Crypto] Missing encryption context')
  return Buffer.from(JSON.stringify(parts), 'utf8')
}

export function wrappingAAD(userId: string, purpose: WrappingPurpose): Buffer {
  if (!isNonEmptyText(userId)) throw new Error('[Crypto] Missing wrapping context')
  if (purpose !== 'password' && purpose !== 'recovery') throw new Error('[Crypto] Invalid wrapping purpose')
  return aad([PRODUCT_LABEL, FORMAT_VERSION, PURPOSE_LABELS[purpose], userId])
}

function fieldAAD(context: FieldEncryptionContext): Buffer {
  const { userId, tableName, recordId, fieldName } = context
  return aad([PRODUCT_LABEL, FORMAT_VERSION, PURPOSE_LABELS.syncField, userId, tableName, recordId, fieldName])
}

export function encryptBytesV2(plaintext: Buffer, key: Buffer, additionalData: Buffer): string {
  assertKeyLength(key)
  const nonce = randomBytes(NONCE_BYTES)
  const ciphertext = encryptXChaCha20(plaintext, key, nonce, additionalData)
  return V2_PREFIX + toBase64(Buffer.concat([nonce, ciphertext]))
}

/** Decrypts an envelope. Also accepts the legacy format, which has no prefix and no associated data. */
export function decryptEnvelope(value: string, key: Buffer, additionalData: Buffer): Buffer {
  assertKeyLength(key)
  const body = decodeEnvelopeBody(value)
  if (!isV2Envelope(value)) return decryptLegacyBytes(body, key)
  const { nonce, ciphertext } = splitEnvelopeBody(body)
  return decryptXChaCha20(ciphertext, key, nonce, additionalData)
}

function decryptLegacyBytes(body: Buffer, key: Buffer): Buffer {
  const { nonce, ciphertext } = splitEnvelopeBody(body)
  return decryptSecretbox(ciphertext, key, nonce)
}

function splitEnvelopeBody(body: Buffer): { nonce: Buffer; ciphertext: Buffer } {
  return { nonce: body.subarray(0, NONCE_BYTES), ciphertext: body.subarray(NONCE_BYTES) }
}

/** Returns the nonce and the ciphertext of an encrypted text. Throws an error if the text has another format. */
function decodeEnvelopeBody(value: string): Buffer {
  const text = decodeByteaHex(value)
  if (text.startsWith(V2_PREFIX)) return decodeBase64Body(text.slice(V2_PREFIX.length))
  if (text.includes(':')) throw new Error('[Crypto] Unsupported format')
  return decodeBase64Body(text)
}

/** Returns whether the text has the format and length of an encrypted key. It may still be the wrong key. */
export function hasWrappedKeyFormat(value: string): boolean {
  const expectedLength = NONCE_BYTES + KEY_BYTES + TAG_BYTES
  try {
    return decodeEnvelopeBody(value).length === expectedLength
  } catch {
    return false
  }
}

/** Returns false for the legacy format. */
export function isV2Envelope(value: string): boolean {
  return decodeByteaHex(value).startsWith(V2_PREFIX)
}

export function encryptWithDEK(plaintext: string, dek: Buffer, context: FieldEncryptionContext): string {
  return encryptBytesV2(Buffer.from(plaintext, 'utf8'), dek, fieldAAD(context))
}

export function decryptWithDEK(value: string, dek: Buffer, context: FieldEncryptionContext): string {
  return decryptEnvelope(value, dek, fieldAAD(context)).toString('utf8')
}

function decodeBase64Body(encoded: string): Buffer {
  let body: Buffer
  try {
    body = fromBase64(encoded)
  } catch {
    throw new Error('[Crypto] Malformed ciphertext')
  }
  if (body.length < NONCE_BYTES + TAG_BYTES) throw new Error('[Crypto] Truncated ciphertext')
  return body
}

function assertKeyLength(key: Buffer) {
  if (key.length !== KEY_BYTES) throw new Error('[Crypto] Invalid key length')
}

function isNonEmptyText(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}
