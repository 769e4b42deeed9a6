import { expect, test } from 'vitest'
import { fromBase64, toBase64 } from './encoding.ts'
import {
  aad,
  decryptEnvelope,
  decryptWithDEK,
  encryptBytesV2,
  encryptWithDEK,
  isV2Envelope,
  wrappingAAD,
} from './envelope.ts'
import { randomBytes } from './sodium.ts'

// Another implementation has encrypted these texts. If one of them can't be decrypted any more, the stored journals of
// users can't be decrypted either.
const dek = Buffer.from(Array.from({ length: 32 }, (_, i) => i + 1))
const field = {
  userId: '6f1c2a52-0e0b-4c3e-9a43-0d6f1c2a520e',
  tableName: 'entries',
  recordId: 'entry-1',
  fieldName: 'content',
}
const encryptedField = 'OV2:QEFCQ0RFRkdISUpLTE1OT1BRUlNUVVZXR2hBh7LMoF7nFKDviVPeoHl0afgv3J3z22cXm9CXc2Y='
const legacyField = 'QEFCQ0RFRkdISUpLTE1OT1BRUlNUVVZXwjzVDt3xCt9EE/6l1ZaEMFU+3YWh0hJSZV1/FDNgwZc='
const asBytea = (text: string, prefix = '\\x') => prefix + Buffer.from(text).toString('hex')

test.each([
  ['an envelope', encryptedField],
  ["an envelope in PostgreSQL's format for bytes", asBytea(encryptedField)],
  [
    "an envelope in PostgreSQL's format, with two backslashes and capital letters",
    asBytea(encryptedField, '\\\\x').replace(/[a-f]/g, (digit) => digit.toUpperCase()),
  ],
  ['a legacy envelope', legacyField],
  ["a legacy envelope in PostgreSQL's format for bytes", asBytea(legacyField)],
])('decrypts %s', (_case, stored) => {
  expect(decryptWithDEK(stored, dek, field)).toBe('Heute: Regen ☔')
})

test.each([
  ['another user', { userId: 'someone' }],
  ['another table', { tableName: 'quotes' }],
  ['another record', { recordId: 'entry-2' }],
  ['another field', { fieldName: 'title' }],
])('does not decrypt a field that was copied to %s', (_case, newContext) => {
  expect(() => decryptWithDEK(encryptedField, dek, { ...field, ...newContext })).toThrow()
})

test('does not decrypt an envelope in which a single bit was changed', () => {
  const body = fromBase64(encryptedField.slice(4))
  for (let i = 0; i < body.length; i++) {
    const changedBody = Buffer.from(body)
    changedBody[i] = (changedBody[i] ?? 0) ^ 1
    expect(() => decryptWithDEK(`OV2:${toBase64(changedBody)}`, dek, field)).toThrow()
  }
})

test('decrypts what it has encrypted, and gives the same text another envelope each time', () => {
  for (const text of ['', 'A day.\n', '☔'.repeat(100_000)]) {
    const encrypted = encryptWithDEK(text, dek, field)
    expect(decryptWithDEK(encrypted, dek, field)).toBe(text)
    expect(encryptWithDEK(text, dek, field)).not.toBe(encrypted)
  }
})

test.each([
  ['another version of the format', 'OV3:AAAA', 'Unsupported format'],
  ['base64 without its padding', encryptedField.replace('=', ''), 'Malformed ciphertext'],
  ['an envelope with a line break', `${encryptedField}\n`, 'Malformed ciphertext'],
  ['URL-safe base64', `OV2:${'-_'.repeat(40)}`, 'Malformed ciphertext'],
  ['an envelope that is too short', `OV2:${toBase64(Buffer.alloc(39))}`, 'Truncated ciphertext'],
  ['a prefix without an envelope', 'OV2:', 'Truncated ciphertext'],
  ['an empty text', '', 'Truncated ciphertext'],
  ['an odd number of hexadecimal digits', '\\x4f5', 'Malformed bytea value'],
  ['letters that are not hexadecimal digits', '\\xİİ', 'Malformed bytea value'],
])('rejects %s', (_case, stored, message) => {
  expect(() => decryptEnvelope(stored, dek, Buffer.from('any'))).toThrow(`[Crypto] ${message}`)
})

test('rejects keys that do not have 32 bytes', () => {
  for (const length of [0, 31, 33]) {
    expect(() => encryptBytesV2(dek, randomBytes(length), aad(['any']))).toThrow('[Crypto] Invalid key length')
    expect(() => decryptEnvelope(encryptedField, randomBytes(length), aad(['any']))).toThrow(
      '[Crypto] Invalid key length',
    )
  }
})

test('encrypts nothing without a user, a record and a purpose', () => {
  expect(() => encryptWithDEK('text', dek, { ...field, recordId: '' })).toThrow('[Crypto] Missing encryption context')
  expect(() => wrappingAAD('', 'password')).toThrow('[Crypto] Missing wrapping context')
  expect(() => wrappingAAD('someone', 'sync' as 'password')).toThrow('[Crypto] Invalid wrapping purpose')
  expect(aad(['2'])).not.toEqual(aad([2]))
})

test('distinguishes current envelopes from legacy ones, which are encrypted again', () => {
  expect([encryptedField, asBytea(encryptedField), legacyField].map(isV2Envelope)).toEqual([true, true, false])
})
