// Encrypts small secrets so that only this user on this machine can read them again. The key is random and lies in the
// system's credential store; without a store there is no encryption, never one with a key of our own.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { AsyncEntry } from '@napi-rs/keyring'

const ALGORITHM = 'aes-256-gcm'
const NONCE_BYTES = 12
const TAG_BYTES = 16
/** The system may ask the user to open the store, and its question may stand unseen behind our window. */
const PATIENCE_MS = 30_000

/** Whether the credential store answers. If a key lies in a closed one, the system asks the user to open it. */
export async function isEncryptionAvailable(): Promise<boolean> {
  try {
    await readKey()
    return true
  } catch {
    return false
  }
}

/** Rejects when the credential store is missing or refuses to keep a key. */
export async function encryptText(text: string): Promise<Buffer> {
  const key = (await readKey()) ?? (await createKey())
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv(ALGORITHM, key, nonce)
  const encrypted = [cipher.update(text, 'utf8'), cipher.final()]
  return Buffer.concat([nonce, cipher.getAuthTag(), ...encrypted])
}

/** Rejects when the key is out of reach, and for anything that was encrypted elsewhere or changed since. */
export async function decryptText(encrypted: Uint8Array): Promise<string> {
  const key = await readKey()
  if (!key) throw new Error('The credential store no longer has the key')
  const textStart = NONCE_BYTES + TAG_BYTES
  const decipher = createDecipheriv(ALGORITHM, key, encrypted.subarray(0, NONCE_BYTES), { authTagLength: TAG_BYTES })
  decipher.setAuthTag(encrypted.subarray(NONCE_BYTES, textStart))
  return Buffer.concat([decipher.update(encrypted.subarray(textStart)), decipher.final()]).toString('utf8')
}

let reading: Promise<Uint8Array | null> | null = null

/** All who want the key share one read. While the store does not answer, each further one would hold up a thread. */
function readKey(): Promise<Uint8Array | null> {
  reading ??= readStoredKey().finally(() => {
    reading = null
  })
  const tooLate = new Promise<never>((_resolve, reject) => {
    setTimeout(() => reject(new Error('The credential store does not answer')), PATIENCE_MS).unref()
  })
  return Promise.race([reading, tooLate])
}

async function readStoredKey(): Promise<Uint8Array | null> {
  const secret = await keyEntry().getSecret()
  return secret && Uint8Array.from(secret)
}

async function createKey(): Promise<Uint8Array> {
  const key = randomBytes(32)
  await keyEntry().setSecret(key)
  return key
}

/** Throws when there is no store. */
function keyEntry(): AsyncEntry {
  // Left to choose, Linux would fall back to a store that forgets everything at the next restart.
  return new AsyncEntry('Orvale', 'Encryption key', { linux: { store: 'secret-service' } })
}
