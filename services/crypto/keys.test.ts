import { expect, test } from 'vitest'
import { deriveAttachmentKey, deriveDatabaseKeyHex, deriveKEK, unwrapDEK, wrapDEK } from './keys.ts'
import {
  generateRecoveryKey,
  parseRecoveryKey,
  unwrapDEKWithRecoveryKey,
  wrapDEKWithRecoveryKey,
} from './recovery-phrase.ts'
import { randomBytes } from './sodium.ts'

// Another implementation has calculated these values. If the program calculated other ones, users could no longer
// unlock their journals.
const userId = '6f1c2a52-0e0b-4c3e-9a43-0d6f1c2a520e'
const dek = Buffer.from(Array.from({ length: 32 }, (_, i) => i + 1))
const salt = Buffer.from(Array.from({ length: 16 }, (_, i) => i + 0xa0))
const kek = Buffer.from('d7b8cc365cd4da474433812a54b4e040a715b589d9dc304e3d7dd421098b2d48', 'hex')
const wrapped = 'OV2:QEFCQ0RFRkdISUpLTE1OT1BRUlNUVVZXti1FmG2PVb/EiHSkklKN+WaIrBjms9Ya+ydWml8rWFTSlV+8GrRv0dnt4ADXaiQ4'
const legacyWrapped = 'QEFCQ0RFRkdISUpLTE1OT1BRUlNUVVZXsc6THspjfk+PZgHjVsJDGZVkug0g9w4pw3M26Ue2ZZFLZ+c2TT42wsCMEU3qRRcw'
const phrase =
  'absurd avoid scissors anxiety gather lottery category door army half long cage bachelor another expect people ' +
  'blade school educate curtain scrub monitor lady beyond'
// The DEK, encrypted with the phrase. The phrase consists of the same 32 bytes as the DEK.
const recoveryWrapped =
  'OV2:QEFCQ0RFRkdISUpLTE1OT1BRUlNUVVZXDg8399LwhwSLec6NpL9JJEguLt049ys8RbTYnkMvAC+eUhMju7H1A5y/pukW9kh6'

test('derives the same key from a password as older versions, without blocking the program', async () => {
  let timerCalls = 0
  const timer = setInterval(() => timerCalls++, 5)
  const derivedKey = await deriveKEK('Grüße, 日記 ', salt)
  clearInterval(timer)
  expect(derivedKey).toEqual(kek)
  expect(timerCalls).toBeGreaterThan(10)
})

test('derives the same keys for the database and the images as older versions', () => {
  expect(deriveDatabaseKeyHex(dek)).toBe('66c31ff50f13f5db8d3403d0d5c64455c74fe7f522c5247e667f3c39226c7616')
  expect(deriveAttachmentKey(dek).toString('hex')).toBe(
    '39833e663c4fef1cb0aedfd0dbe7bfa55528f1fb34a89fc39ffff1f56dcbedf4',
  )
})

test('unwraps a key only for its own account and purpose', () => {
  expect(unwrapDEK(kek, wrapped, userId, 'password')).toEqual(dek)
  expect(() => unwrapDEK(kek, wrapped, userId, 'recovery')).toThrow()
  expect(() => unwrapDEK(kek, wrapped, 'someone', 'password')).toThrow()
  expect(() => unwrapDEK(randomBytes(32), wrapped, userId, 'password')).toThrow()
  expect(unwrapDEK(kek, legacyWrapped, userId, 'password')).toEqual(dek)

  const newWrapped = wrapDEK(kek, dek, userId, 'password')
  expect(newWrapped).toMatch(/^OV2:[A-Za-z0-9+/]{96}$/)
  expect(unwrapDEK(kek, newWrapped, userId, 'password')).toEqual(dek)
})

test('does not wrap a key that is too short', () => {
  expect(() => wrapDEK(kek, randomBytes(16), userId, 'password')).toThrow('[Crypto] Invalid DEK length')
})

test.each([
  ['on one line', phrase],
  [
    'in capital letters and on several lines',
    `\n  ${phrase.toUpperCase().replaceAll(' lottery ', '\r\n\tlottery   ')} \n`,
  ],
  [
    'with a number before each word',
    phrase.replace(/\w+ ?/g, (word, index) => `${phrase.slice(0, index).split(' ').length}. ${word}\n`),
  ],
])('accepts the recovery phrase %s', (_case, typedPhrase) => {
  expect(unwrapDEKWithRecoveryKey(typedPhrase, recoveryWrapped, userId)).toEqual(dek)
})

test.each([
  ['with a wrong last word', phrase.replace('beyond', 'absurd')],
  ['with a word that is not in the word list', phrase.replace('beyond', 'notebook')],
  ['without any words', '  '],
])('rejects a recovery phrase %s', (_case, typedPhrase) => {
  expect(() => parseRecoveryKey(typedPhrase)).toThrow('Invalid recovery key - mnemonic validation failed')
})

test.each([
  ['of another journal', generateRecoveryKey()],
  ['of twelve words', `${'abandon '.repeat(11)}about`],
])('unwraps nothing with a valid phrase %s', (_case, typedPhrase) => {
  expect(() => unwrapDEKWithRecoveryKey(typedPhrase, recoveryWrapped, userId)).toThrow(
    '[Crypto] Failed to unwrap DEK - invalid recovery key',
  )
})

test('creates a phrase of 24 words, which unwraps the key that was wrapped with it', () => {
  const newPhrase = generateRecoveryKey()
  expect(newPhrase.split(' ')).toHaveLength(24)
  expect(unwrapDEKWithRecoveryKey(newPhrase, wrapDEKWithRecoveryKey(newPhrase, dek, userId), userId)).toEqual(dek)
})
