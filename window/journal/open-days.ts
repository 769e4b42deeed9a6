/**
 * Keeps the `Autosave` of each day that is open or not completely saved. Unsaved text therefore survives when its page
 * closes, and all views of a day share the same text.
 */

import { create } from 'zustand'
import type { DayKey } from '#shared/day-key.ts'
import { useAppStore } from '../state/app-store.ts'
import { addPendingEditsSaver, clearCloseFailure } from '../state/pending-edits.ts'
import { Autosave, type DayView, type Journal } from './autosave.ts'

const SAVED_AFTER_UNLOCKING = 'Your last words will be saved once your journal is open.'

const openDays = new Map<DayKey, Autosave>()
let removeSaver: (() => void) | undefined

/** Why the text of a day could not be saved. Null again as soon as everything is saved. */
export const useSaveFailure = create<{ failure: string | null }>(() => ({ failure: null }))

export function getAutosave(day: DayKey, journal: Journal): Autosave {
  const existing = openDays.get(day)
  if (existing) return existing
  const autosave = new Autosave(day, journal)
  trackUntilSaved(autosave)
  return autosave
}

/** Registers a view of the day. Returns a function that removes it. */
export function addDayView(autosave: Autosave, view: DayView): () => void {
  if (!openDays.has(autosave.day)) trackUntilSaved(autosave)
  return autosave.addView(view)
}

/** Keeps the `Autosave` in `openDays` until its day is closed and completely saved. */
function trackUntilSaved(autosave: Autosave): void {
  openDays.set(autosave.day, autosave)
  removeSaver ??= addPendingEditsSaver(saveOpenDays)
  const stopListening = autosave.subscribe(() => {
    if (autosave.canBeDropped) {
      stopListening()
      forgetSavedDay(autosave.day)
    }
    const failures = [...openDays.values()].map(({ state }) => state.failure)
    publishSaveFailure(failures.find((failure) => failure !== null) ?? null)
  })
}

function forgetSavedDay(day: DayKey): void {
  openDays.delete(day)
  if (openDays.size > 0) return
  removeSaver?.()
  removeSaver = undefined
}

/**
 * Publishes why a text could not be saved. While the journal is locked, every save fails, so the error of such a save
 * isn't shown. The user sees the previous error instead, or a message that the text will be saved after unlocking.
 */
function publishSaveFailure(failure: string | null): void {
  const shownFailure = useSaveFailure.getState().failure
  const isLocked = useAppStore.getState().appState === 'APP_LOCKED'
  const failureWhileLocked = shownFailure ?? SAVED_AFTER_UNLOCKING
  const newFailure = failure && isLocked ? failureWhileLocked : failure
  if (newFailure === shownFailure) return
  useSaveFailure.setState({ failure: newFailure })
  if (newFailure === null) clearCloseFailure()
}

async function saveOpenDays(): Promise<void> {
  const saves = await Promise.allSettled([...openDays.values()].map((autosave) => autosave.flush()))
  const failedSave = saves.find((save) => save.status === 'rejected')
  if (failedSave) throw failedSave.reason
}

useAppStore.subscribe((state, previousState) => {
  const hasUserChanged = previousState.user !== null && previousState.user.id !== state.user?.id
  const wasUnlocked = previousState.appState === 'APP_LOCKED' && state.appState !== 'APP_LOCKED'
  if (hasUserChanged) {
    // Text of one user must never be saved in the journal of another.
    for (const autosave of [...openDays.values()]) autosave.discard()
  } else if (wasUnlocked) {
    saveOpenDays().catch(() => {}) // each `Autosave` publishes its error
  }
})
