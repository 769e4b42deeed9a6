// Encrypts small secrets so that only this user on this machine can read them again. The random key is kept in the
// system's credential store. Without a credential store, nothing can be encrypted: there is no fallback to a key that
// we store ourselves.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { AsyncEntry } from '@napi-rs/keyring'

const ALGORITHM = 'aes-256-gcm'
const NONCE_BYTES = 12
const TAG_BYTES = 16

/**
 * Milliseconds to wait for the credential store. The system may ask the user to unlock the store, in a dialog that can
 * be hidden behind our window.
 */
const STORE_TIMEOUT_MS = 30_000

/**
 * Returns whether the credential store can be read. If the store is locked and contains our key, the system asks the
 * user to unlock it.
 */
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
  const key = await getOrCreateKey()
  const nonce = randomBytes(NONCE_BYTES)
  const cipher = createCipheriv(ALGORITHM, key, nonce)
  const encryptedText = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return Buffer.concat([nonce, cipher.getAuthTag(), encryptedText])
}

/** Rejects if the key can't be read, and if the data was encrypted with another key or has been changed since. */
export async function decryptText(encrypted: Uint8Array): Promise<string> {
  const key = await readKey()
  if (!key) throw new Error('The credential store no longer has the key')
  const nonce = encrypted.subarray(0, NONCE_BYTES)
  const tag = encrypted.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES)
  const encryptedText = encrypted.subarray(NONCE_BYTES + TAG_BYTES)
  const decipher = createDecipheriv(ALGORITHM, key, nonce, { authTagLength: TAG_BYTES })
  decipher.setAuthTag(tag)
  return Buffer.concat([decipher.update(encryptedText), decipher.final()]).toString('utf8')
}

let pendingRead: Promise<Uint8Array | null> | null = null

/**
 * Reads the key from the credential store. Simultaneous calls share one read, since each read blocks a thread until the
 * store responds.
 */
function readKey(): Promise<Uint8Array | null> {
  pendingRead ??= readKeyWithoutTimeout().finally(() => {
    pendingRead = null
  })
  const timeout = new Promise<never>((_resolve, reject) => {
    setTimeout(() => reject(new Error('The credential store does not answer')), STORE_TIMEOUT_MS).unref()
  })
  return Promise.race([pendingRead, timeout])
}

async function readKeyWithoutTimeout(): Promise<Uint8Array | null> {
  const secret = await getCredentialStoreEntry().getSecret()
  return secret && Uint8Array.from(secret)
}

let pendingKey: Promise<Uint8Array> | null = null

/**
 * Simultaneous calls share one key. Otherwise each of them could create a key of its own, and only what was encrypted
 * with the last one could be decrypted again.
 */
function getOrCreateKey(): Promise<Uint8Array> {
  pendingKey ??= readKey()
    .then((key) => key ?? createKey())
    .finally(() => {
      pendingKey = null
    })
  return pendingKey
}

async function createKey(): Promise<Uint8Array> {
  const key = randomBytes(32)
  await getCredentialStoreEntry().setSecret(key)
  return key
}

/** Returns the entry for the encryption key in the system's credential store. Throws if there is no such store. */
function getCredentialStoreEntry(): AsyncEntry {
  // Without this option, the library may fall back to the kernel's key ring, which is emptied at every restart.
  return new AsyncEntry('Orvale', 'Encryption key', { linux: { store: 'secret-service' } })
}
