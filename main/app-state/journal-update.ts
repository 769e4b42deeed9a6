/**
 * Keeps the progress of the journal update in memory. A journal update is a device's first sync of a journal, which
 * also replaces old encryption formats on the backend. The user cache stores whether the update is complete.
 */

import type { JournalUpdate } from '#shared/app-state.ts'

type UpdateStatus = Exclude<JournalUpdate['status'], 'complete'>

const INITIAL_STATE = { status: 'pending', processed: 0 } as const

let journalUserId: string | null = null
let state: { status: UpdateStatus; processed: number } = INITIAL_STATE
/**
 * Whether the journal update was deferred because the connection or the session was lost. False if the user has
 * deferred it.
 */
let isInterrupted = false

/** Returns the progress of this user's journal update. Resets the progress if it belongs to another user. */
export function getJournalUpdateState(userId: string | null, isComplete: boolean): JournalUpdate {
  if (userId !== journalUserId) {
    resetJournalUpdateState()
    journalUserId = userId
  }
  return isComplete ? { status: 'complete', processed: state.processed } : { ...state }
}

/** Call `recomputeAppState` afterwards, so that the windows get the new progress. */
export function setJournalUpdateState(status: UpdateStatus, processed = state.processed): void {
  state = { status, processed }
  isInterrupted = false
}

export function deferJournalUpdate(): void {
  if (state.status === 'deferred') return
  setJournalUpdateState('deferred')
  isInterrupted = true
}

export function resumeJournalUpdate(): void {
  if (isInterrupted) setJournalUpdateState('pending', 0)
}

export function resetJournalUpdateState(): void {
  journalUserId = null
  state = INITIAL_STATE
  isInterrupted = false
}
