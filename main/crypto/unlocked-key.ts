/** The unlocked journal's key. The process holds at most one, and every start begins without. */

import { deriveDatabaseKeyHex } from '#services/crypto/keys.ts'
import { generateRecoveryKey, wrapDEKWithRecoveryKey } from '#services/crypto/recovery-phrase.ts'
import { wipe } from '#services/crypto/sodium.ts'
import { recomputeAppState } from '../app-state/app-state.ts'
import { resetJournalUpdateState } from '../app-state/journal-update.ts'

let currentDEK: Buffer | null = null
let unlockGeneration = 0

/** Counts the locks. Key requests note it when they begin, since what began before a lock must not unlock after it. */
export const getUnlockGeneration = () => unlockGeneration

/**
 * Takes over the buffer without copying it: the caller neither wipes nor changes it any more. Of the same key, as after a
 * new password, the first buffer stays. A second one would outlive the lock.
 */
export function setDEK(dek: Buffer): void {
  if (currentDEK?.equals(dek) && dek !== currentDEK) wipe(dek)
  else currentDEK = dek
  recomputeAppState()
}

/** Locks. Whoever still has the buffer of an earlier `getDEK` is left with zeros. */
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

/** The held buffer itself, to read from only. */
export function getDEK(): Buffer {
  if (!currentDEK) throw new Error('[Crypto] DEK not available - encryption not unlocked')
  return currentDEK
}

/** For worker processes, which get the key as text. */
export function getDEKHex(): string {
  return getDEK().toString('hex')
}

export function getDatabaseKeyHex(): string {
  return deriveDatabaseKeyHex(getDEK())
}

/** A new phrase with the held key wrapped under it. The phrase is shown once and kept nowhere. */
export function generateRecoveryKeyAndWrap(userId: string): { recoveryKey: string; recoveryWrappedDek: string } {
  const dek = getDEK()
  const recoveryKey = generateRecoveryKey()
  return { recoveryKey, recoveryWrappedDek: wrapDEKWithRecoveryKey(recoveryKey, dek, userId) }
}
