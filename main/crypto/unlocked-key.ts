/**
 * Keeps the data-encryption key (DEK) in memory while the journal is unlocked. After a start of the program the journal
 * is locked.
 */

import { deriveDatabaseKeyHex } from '#services/crypto/keys.ts'
import { generateRecoveryKey, wrapDEKWithRecoveryKey } from '#services/crypto/recovery-phrase.ts'
import { wipe } from '#services/crypto/sodium.ts'
import { recomputeAppState } from '../app-state/app-state.ts'
import { resetJournalUpdateState } from '../app-state/journal-update.ts'

let currentDEK: Buffer | null = null
let unlockGeneration = 0

/**
 * Returns a number that grows with each lock. A request that unlocks the journal compares this number before and after
 * its work. If the user has locked the journal in the meantime, the request must not unlock it again.
 */
export const getUnlockGeneration = () => unlockGeneration

/**
 * Unlocks the journal with this key. The buffer isn't copied, so the caller must not wipe or change it any more.
 *
 * After a password change, the journal may already be unlocked with the same key in another buffer. The new buffer is
 * then wiped at once, because `clearDEK` only wipes the buffer in use.
 */
export function setDEK(dek: Buffer): void {
  const isCopyOfCurrentKey = dek !== currentDEK && currentDEK?.equals(dek)
  if (isCopyOfCurrentKey) wipe(dek)
  else currentDEK = dek
  recomputeAppState()
}

/** Locks the journal by wiping the key. Code that still has the buffer from `getDEK` then finds only zeros in it. */
export function clearDEK(): void {
  unlockGeneration++
  resetJournalUpdateState()
  if (!currentDEK) return
  wipe(currentDEK)
  currentDEK = null
  recomputeAppState()
}

export function isUnlocked(): boolean {
  return currentDEK !== null
}

/** Returns the key itself and not a copy. Never change or wipe the buffer. */
export function getDEK(): Buffer {
  if (!currentDEK) throw new Error('[Crypto] DEK not available - encryption not unlocked')
  return currentDEK
}

/** Returns the key as hexadecimal text, for sending it to a worker process. */
export function getDEKHex(): string {
  return getDEK().toString('hex')
}

export function getDatabaseKeyHex(): string {
  return deriveDatabaseKeyHex(getDEK())
}

/**
 * Creates a recovery phrase, and encrypts the data-encryption key with it. The phrase is shown to the user once and
 * never stored.
 */
export function generateRecoveryKeyAndWrap(userId: string): { recoveryKey: string; recoveryWrappedDek: string } {
  const dek = getDEK()
  const recoveryKey = generateRecoveryKey()
  const recoveryWrappedDek = wrapDEKWithRecoveryKey(recoveryKey, dek, userId)
  return { recoveryKey, recoveryWrappedDek }
}
