/**
 * The recovery phrase unlocks the journal if the user has forgotten the password. It is a random key of 32 bytes,
 * written as 24 English words so that the user can copy it to paper. The data-encryption key (DEK) is stored encrypted
 * with it.
 */

import { entropyToMnemonic, mnemonicToEntropy } from '@scure/bip39'
import { wordlist } from '@scure/bip39/wordlists/english.js'
import { parseRecoveryPhrase } from '#shared/recovery-phrase.ts'
import { unwrapDEK, wrapDEK } from './keys.ts'
import { KEY_BYTES, randomBytes, wipe } from './sodium.ts'

export function generateRecoveryKey(): string {
  const entropy = randomBytes(KEY_BYTES)
  try {
    return entropyToMnemonic(entropy, wordlist)
  } finally {
    wipe(entropy)
  }
}

export function parseRecoveryKey(phrase: string): Buffer {
  try {
    const normalizedPhrase = parseRecoveryPhrase(phrase).join(' ')
    const entropy = mnemonicToEntropy(normalizedPhrase, wordlist)
    return Buffer.from(entropy.buffer, entropy.byteOffset, entropy.length)
  } catch {
    throw new Error('Invalid recovery key - mnemonic validation failed')
  }
}

export function wrapDEKWithRecoveryKey(phrase: string, dek: Buffer, userId: string): string {
  const key = parseRecoveryKey(phrase)
  try {
    return wrapDEK(key, dek, userId, 'recovery')
  } finally {
    wipe(key)
  }
}

export function unwrapDEKWithRecoveryKey(phrase: string, wrapped: string, userId: string): Buffer {
  const key = parseRecoveryKey(phrase)
  try {
    return unwrapDEK(key, wrapped, userId, 'recovery')
  } catch {
    throw new Error('[Crypto] Failed to unwrap DEK - invalid recovery key')
  } finally {
    wipe(key)
  }
}
