import { expect, test } from 'vitest'
import { decryptAttachmentBytes, encryptAttachmentBytes } from './envelope.ts'

const dek = Buffer.alloc(32, 1)
const envelope = encryptAttachmentBytes(Buffer.from('picture'), dek)

function envelopeWithByte(position: number, change: (byte: number) => number): Buffer {
  const changed = Buffer.from(envelope)
  changed[position] = change(changed.at(position) as number)
  return changed
}

test('decrypts what it has encrypted, even an empty image', () => {
  expect(decryptAttachmentBytes(envelope, dek).toString()).toBe('picture')
  const empty = encryptAttachmentBytes(Buffer.alloc(0), dek)
  expect(empty).toHaveLength(45)
  expect(decryptAttachmentBytes(empty, dek)).toHaveLength(0)
})

test.each([
  ['that is too short', envelope.subarray(0, 44), 'Encrypted attachment envelope is truncated'],
  ['of another type', envelopeWithByte(0, () => 0), 'Encrypted attachment envelope has an invalid header'],
  ['of a later version', envelopeWithByte(4, () => 2), 'Encrypted attachment envelope version is unsupported'],
  ['with a changed nonce', envelopeWithByte(5, (byte) => byte ^ 1), 'Encrypted attachment failed authentication'],
  ['with a changed image', envelopeWithByte(30, (byte) => byte ^ 1), 'Encrypted attachment failed authentication'],
  ['without its last byte', envelope.subarray(0, -1), 'Encrypted attachment failed authentication'],
])('refuses a file %s', (_case, broken, message) => {
  expect(() => decryptAttachmentBytes(broken, dek)).toThrow(message)
})

test('refuses the key of another journal', () => {
  expect(() => decryptAttachmentBytes(envelope, Buffer.alloc(32, 2))).toThrow('failed authentication')
})

// This envelope was created with version 1 of the format. It must stay readable as long as there are journals.
test('decrypts an image of the first version', () => {
  const versionOneEnvelope = Buffer.from(
    'T1ZBVAHWFvZj19cndMZYcI3nCDmj18YqGoEPsO05ZsMAc7FooesOtMQn4bmFYuZFqCpqtQ==',
    'base64',
  )
  expect(decryptAttachmentBytes(versionOneEnvelope, dek).toString()).toBe('picture')
})
