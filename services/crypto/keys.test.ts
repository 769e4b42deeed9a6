import { expect, test } from 'vitest'
import { deriveAttachmentKey, deriveDatabaseKeyHex, deriveKEK, unwrapDEK, wrapDEK } from './keys.ts'
import {
  generateRecoveryKey,
  parseRecoveryKey,
  unwrapDEKWithRecoveryKey,
  wrapDEKWithRecoveryKey,
} from './recovery-phrase.ts'
import { randomBytes } from './sodium.ts'

// Computed by another implementation. These values are what opens the journals that people have.
const userId = '6f1c2a52-0e0b-4c3e-9a43-0d6f1c2a520e'
const dek = Buffer.from(Array.from({ length: 32 }, (_, i) => i + 1))
const salt = Buffer.from(Array.from({ length: 16 }, (_, i) => i + 0xa0))
const kek = Buffer.from('d7b8cc365cd4da474433812a54b4e040a715b589d9dc304e3d7dd421098b2d48', 'hex')
const wrapped = 'OV2:QEFCQ0RFRkdISUpLTE1OT1BRUlNUVVZXti1FmG2PVb/EiHSkklKN+WaIrBjms9Ya+ydWml8rWFTSlV+8GrRv0dnt4ADXaiQ4'
const legacyWrapped = 'QEFCQ0RFRkdISUpLTE1OT1BRUlNUVVZXsc6THspjfk+PZgHjVsJDGZVkug0g9w4pw3M26Ue2ZZFLZ+c2TT42wsCMEU3qRRcw'
const phrase =
  'absurd avoid scissors anxiety gather lottery category door army half long cage bachelor another expect people ' +
  'blade school educate curtain scrub monitor lady beyond'
// Wrapped under the phrase, whose key happens to be the same bytes as this DEK.
const recoveryWrapped =
  'OV2:QEFCQ0RFRkdISUpLTE1OT1BRUlNUVVZXDg8399LwhwSLec6NpL9JJEguLt049ys8RbTYnkMvAC+eUhMju7H1A5y/pukW9kh6'

test('the password key stays what it is, and the program goes on while it is made', async () => {
  let turns = 0
  const ticking = setInterval(() => turns++, 5)
  const derived = await deriveKEK('Grüße, 日記 ', salt)
  clearInterval(ticking)
  expect(derived).toEqual(kek)
  expect(turns).toBeGreaterThan(10)
})

test('the keys of the database and of the images stay what they are', () => {
  expect(deriveDatabaseKeyHex(dek)).toBe('66c31ff50f13f5db8d3403d0d5c64455c74fe7f522c5247e667f3c39226c7616')
  expect(deriveAttachmentKey(dek).toString('hex')).toBe(
    '39833e663c4fef1cb0aedfd0dbe7bfa55528f1fb34a89fc39ffff1f56dcbedf4',
  )
})

test('a wrapped key opens for its account and purpose only', () => {
  expect(unwrapDEK(kek, wrapped, userId, 'password')).toEqual(dek)
  expect(() => unwrapDEK(kek, wrapped, userId, 'recovery')).toThrow()
  expect(() => unwrapDEK(kek, wrapped, 'someone', 'password')).toThrow()
  expect(() => unwrapDEK(randomBytes(32), wrapped, userId, 'password')).toThrow()
  expect(unwrapDEK(kek, legacyWrapped, userId, 'password')).toEqual(dek)

  const fresh = wrapDEK(kek, dek, userId, 'password')
  expect(fresh).toMatch(/^OV2:[A-Za-z0-9+/]{96}$/)
  expect(unwrapDEK(kek, fresh, userId, 'password')).toEqual(dek)
})

test('only a whole key is ever wrapped or accepted', () => {
  expect(() => wrapDEK(kek, randomBytes(16), userId, 'password')).toThrow('[Crypto] Invalid DEK length')
})

test.each([
  ['as it was written down', phrase],
  ['in capitals, over several lines', `\n  ${phrase.toUpperCase().replaceAll(' lottery ', '\r\n\tlottery   ')} \n`],
  [
    'with the numbers beside it',
    phrase.replace(/\w+ ?/g, (word, at) => `${phrase.slice(0, at).split(' ').length}. ${word}\n`),
  ],
])('the recovery phrase opens the journal %s', (_case, typed) => {
  expect(unwrapDEKWithRecoveryKey(typed, recoveryWrapped, userId)).toEqual(dek)
})

test.each([
  ['a wrong last word', phrase.replace('beyond', 'absurd')],
  ['a word that is no such word', phrase.replace('beyond', 'notebook')],
  ['nothing', '  '],
])('a phrase with %s is refused as such', (_case, typed) => {
  expect(() => parseRecoveryKey(typed)).toThrow('Invalid recovery key - mnemonic validation failed')
})

test.each([
  ['of another journal', generateRecoveryKey()],
  ['of twelve words', `${'abandon '.repeat(11)}about`],
])('a sound phrase %s opens nothing', (_case, typed) => {
  expect(() => unwrapDEKWithRecoveryKey(typed, recoveryWrapped, userId)).toThrow(
    '[Crypto] Failed to unwrap DEK - invalid recovery key',
  )
})

test('a new phrase has 24 words and opens what was wrapped under it', () => {
  const fresh = generateRecoveryKey()
  expect(fresh.split(' ')).toHaveLength(24)
  expect(unwrapDEKWithRecoveryKey(fresh, wrapDEKWithRecoveryKey(fresh, dek, userId), userId)).toEqual(dek)
})
