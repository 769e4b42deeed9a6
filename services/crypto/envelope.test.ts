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

// These texts were sealed by another implementation. They stand for what people have stored: if one of them no longer
// opens, stored journals don't either.
const dek = Buffer.from(Array.from({ length: 32 }, (_, i) => i + 1))
const field = {
  userId: '6f1c2a52-0e0b-4c3e-9a43-0d6f1c2a520e',
  tableName: 'entries',
  recordId: 'entry-1',
  fieldName: 'content',
}
const sealedField = 'OV2:QEFCQ0RFRkdISUpLTE1OT1BRUlNUVVZXR2hBh7LMoF7nFKDviVPeoHl0afgv3J3z22cXm9CXc2Y='
const legacyField = 'QEFCQ0RFRkdISUpLTE1OT1BRUlNUVVZXwjzVDt3xCt9EE/6l1ZaEMFU+3YWh0hJSZV1/FDNgwZc='
const asBytea = (text: string, prefix = '\\x') => prefix + Buffer.from(text).toString('hex')

test.each([
  ['an envelope', sealedField],
  ['an envelope as PostgreSQL writes bytes', asBytea(sealedField)],
  [
    'the same with its backslash escaped and in capitals',
    asBytea(sealedField, '\\\\x').replace(/[a-f]/g, (c) => c.toUpperCase()),
  ],
  ['a legacy envelope', legacyField],
  ['a legacy envelope as PostgreSQL writes bytes', asBytea(legacyField)],
])('opens %s', (_case, stored) => {
  expect(decryptWithDEK(stored, dek, field)).toBe('Heute: Regen ☔')
})

test.each([
  ['another user', { userId: 'someone' }],
  ['another table', { tableName: 'quotes' }],
  ['another record', { recordId: 'entry-2' }],
  ['another field', { fieldName: 'title' }],
])('a field that was moved to %s does not open', (_case, place) => {
  expect(() => decryptWithDEK(sealedField, dek, { ...field, ...place })).toThrow()
})

test('a single changed bit anywhere is noticed', () => {
  const body = fromBase64(sealedField.slice(4))
  for (let i = 0; i < body.length; i++) {
    const changed = Buffer.from(body)
    changed[i] = (changed[i] ?? 0) ^ 1
    expect(() => decryptWithDEK(`OV2:${toBase64(changed)}`, dek, field)).toThrow()
  }
})

test('what was sealed opens again, and no two envelopes of a text are alike', () => {
  for (const text of ['', 'A day.\n', '☔'.repeat(100_000)]) {
    const sealed = encryptWithDEK(text, dek, field)
    expect(decryptWithDEK(sealed, dek, field)).toBe(text)
    expect(encryptWithDEK(text, dek, field)).not.toBe(sealed)
  }
})

test.each([
  ['a newer or foreign format', 'OV3:AAAA', 'Unsupported format'],
  ['a missing padding', sealedField.replace('=', ''), 'Malformed ciphertext'],
  ['a line break', `${sealedField}\n`, 'Malformed ciphertext'],
  ['URL-safe letters', `OV2:${'-_'.repeat(40)}`, 'Malformed ciphertext'],
  ['a cut envelope', `OV2:${toBase64(Buffer.alloc(39))}`, 'Truncated ciphertext'],
  ['a bare prefix', 'OV2:', 'Truncated ciphertext'],
  ['an empty text', '', 'Truncated ciphertext'],
  ['an odd number of digits', '\\x4f5', 'Malformed bytea value'],
  ['letters that only look like digits', '\\xİİ', 'Malformed bytea value'],
])('refuses %s', (_case, stored, message) => {
  expect(() => decryptEnvelope(stored, dek, Buffer.from('any'))).toThrow(`[Crypto] ${message}`)
})

test('keys of any other length are refused', () => {
  for (const length of [0, 31, 33]) {
    expect(() => encryptBytesV2(dek, randomBytes(length), aad(['any']))).toThrow('[Crypto] Invalid key length')
    expect(() => decryptEnvelope(sealedField, randomBytes(length), aad(['any']))).toThrow('[Crypto] Invalid key length')
  }
})

test('nothing is sealed without saying whose it is', () => {
  expect(() => encryptWithDEK('text', dek, { ...field, recordId: '' })).toThrow('[Crypto] Missing encryption context')
  expect(() => wrappingAAD('', 'password')).toThrow('[Crypto] Missing wrapping context')
  expect(() => wrappingAAD('someone', 'sync' as 'password')).toThrow('[Crypto] Invalid wrapping purpose')
  expect(aad(['2'])).not.toEqual(aad([2]))
})

test('tells envelopes that are due for rewriting', () => {
  expect([sealedField, asBytea(sealedField), legacyField].map(isV2Envelope)).toEqual([true, true, false])
})
