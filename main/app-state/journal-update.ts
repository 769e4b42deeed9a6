/**
 * How far the one-time upgrade of the journal's stored ciphertext has come, for one account and this run only. Whether it
 * is done stands in the user cache, so "complete" is answered but never stored here.
 */

import type { JournalUpdate } from '#shared/app-state.ts'

type UpdateStatus = Exclude<JournalUpdate['status'], 'complete'>

const NOT_BEGUN = { status: 'pending', processed: 0 } as const

let accountId: string | null = null
let state: { status: UpdateStatus; processed: number } = NOT_BEGUN
/** It waits for the backend or a session, and not because the user would rather write. */
let isInterrupted = false

/** Another account begins anew. */
export function getJournalUpdateState(userId: string | null, complete: boolean): JournalUpdate {
  if (userId !== accountId) {
    resetJournalUpdateState()
    accountId = userId
  }
  return complete ? { status: 'complete', processed: state.processed } : { ...state }
}

/** The caller recomputes the app state. */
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
  accountId = null
  state = NOT_BEGUN
  isInterrupted = false
}
