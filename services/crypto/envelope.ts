/**
 * The record envelope: the one text in which wrapped keys and synced fields are stored.
 *
 *     "OV2:" + base64( 24 bytes nonce | ciphertext | 16 bytes tag )
 *
 * Its associated data says what it holds and whose it is, and is not stored: the reader has to know it. So a sealed
 * field can't be moved to another record, and a wrapped key can't be passed off as another account's.
 */

import { PRODUCT_LABEL, PURPOSE_LABELS } from './constants.ts'
import { decodeByteaHex, fromBase64, toBase64 } from './encoding.ts'
import { KEY_BYTES, NONCE_BYTES, open, openSecretbox, randomBytes, seal, TAG_BYTES } from './sodium.ts'

const V2_PREFIX = 'OV2:'
const FORMAT_VERSION = 2

export type WrappingPurpose = 'password' | 'recovery'

/** The place of a synced field. */
export interface FieldEncryptionContext {
  userId: string
  tableName: string
  recordId: string
  fieldName: string
}

export function aad(parts: (string | number)[]): Buffer {
  if (!parts.every((part) => typeof part === 'number' || isText(part))) {
    throw new Error('[Crypto] Missing encryption context')
  }
  return Buffer.from(JSON.stringify(parts), 'utf8')
}

export function wrappingAAD(userId: string, purpose: WrappingPurpose): Buffer {
  if (!isText(userId)) throw new Error('[Crypto] Missing wrapping context')
  if (purpose !== 'password' && purpose !== 'recovery') throw new Error('[Crypto] Invalid wrapping purpose')
  return aad([PRODUCT_LABEL, FORMAT_VERSION, PURPOSE_LABELS[purpose], userId])
}

function fieldAAD(context: FieldEncryptionContext): Buffer {
  const { userId, tableName, recordId, fieldName } = context
  return aad([PRODUCT_LABEL, FORMAT_VERSION, PURPOSE_LABELS.syncField, userId, tableName, recordId, fieldName])
}

export function encryptBytesV2(plaintext: Buffer, key: Buffer, additionalData: Buffer): string {
  requireKey(key)
  const nonce = randomBytes(NONCE_BYTES)
  return V2_PREFIX + toBase64(Buffer.concat([nonce, seal(plaintext, key, nonce, additionalData)]))
}

/** Reads the present envelope and the legacy one, which has neither prefix nor associated data. */
export function decryptEnvelope(value: string, key: Buffer, additionalData: Buffer): Buffer {
  requireKey(key)
  const body = readBody(value)
  const [nonce, sealed] = [body.subarray(0, NONCE_BYTES), body.subarray(NONCE_BYTES)]
  return isV2Envelope(value) ? open(sealed, key, nonce, additionalData) : openSecretbox(sealed, key, nonce)
}

/** Fails for what no key could open. */
function readBody(value: string): Buffer {
  const text = decodeByteaHex(value)
  if (text.startsWith(V2_PREFIX)) return decodeBody(text.slice(V2_PREFIX.length))
  if (text.includes(':')) throw new Error('[Crypto] Unsupported format')
  return decodeBody(text)
}

/** Whether a text could be a key in its envelope. Whether it opens, only the right password tells. */
export function looksLikeWrappedKey(value: string): boolean {
  try {
    return readBody(value).length === NONCE_BYTES + KEY_BYTES + TAG_BYTES
  } catch {
    return false
  }
}

export function isV2Envelope(value: string): boolean {
  return decodeByteaHex(value).startsWith(V2_PREFIX)
}

export function encryptWithDEK(plaintext: string, dek: Buffer, context: FieldEncryptionContext): string {
  return encryptBytesV2(Buffer.from(plaintext, 'utf8'), dek, fieldAAD(context))
}

export function decryptWithDEK(value: string, dek: Buffer, context: FieldEncryptionContext): string {
  return decryptEnvelope(value, dek, fieldAAD(context)).toString('utf8')
}

function decodeBody(encoded: string): Buffer {
  let body: Buffer
  try {
    body = fromBase64(encoded)
  } catch {
    throw new Error('[Crypto] Malformed ciphertext')
  }
  if (body.length < NONCE_BYTES + TAG_BYTES) throw new Error('[Crypto] Truncated ciphertext')
  return body
}

function requireKey(key: Buffer) {
  if (key.length !== KEY_BYTES) throw new Error('[Crypto] Invalid key length')
}

function isText(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}
