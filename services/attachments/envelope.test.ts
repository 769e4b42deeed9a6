import { expect, test } from 'vitest'
import { decryptAttachmentBytes, encryptAttachmentBytes } from './envelope.ts'

const dek = Buffer.alloc(32, 1)
const envelope = encryptAttachmentBytes(Buffer.from('picture'), dek)

function withByte(place: number, change: (byte: number) => number): Buffer {
  const changed = Buffer.from(envelope)
  changed[place] = change(changed.at(place) as number)
  return changed
}

test('an image opens again, also an empty one', () => {
  expect(decryptAttachmentBytes(envelope, dek).toString()).toBe('picture')
  const empty = encryptAttachmentBytes(Buffer.alloc(0), dek)
  expect(empty).toHaveLength(45)
  expect(decryptAttachmentBytes(empty, dek)).toHaveLength(0)
})

test.each([
  ['cut short', envelope.subarray(0, 44), 'Encrypted attachment envelope is truncated'],
  ['of another kind', withByte(0, () => 0), 'Encrypted attachment envelope has an invalid header'],
  ['of a later version', withByte(4, () => 2), 'Encrypted attachment envelope version is unsupported'],
  ['with a changed nonce', withByte(5, (byte) => byte ^ 1), 'Encrypted attachment failed authentication'],
  ['with a changed image', withByte(30, (byte) => byte ^ 1), 'Encrypted attachment failed authentication'],
  ['without its end', envelope.subarray(0, -1), 'Encrypted attachment failed authentication'],
])('a file %s is refused', (_case, broken, refusal) => {
  expect(() => decryptAttachmentBytes(broken, dek)).toThrow(refusal)
})

test('the key of another journal opens nothing', () => {
  expect(() => decryptAttachmentBytes(envelope, Buffer.alloc(32, 2))).toThrow('failed authentication')
})

// Made once by this code. It must open for as long as there are journals.
test('an image of the first version opens', () => {
  const old = Buffer.from('T1ZBVAHWFvZj19cndMZYcI3nCDmj18YqGoEPsO05ZsMAc7FooesOtMQn4bmFYuZFqCpqtQ==', 'base64')
  expect(decryptAttachmentBytes(old, dek).toString()).toBe('picture')
})
