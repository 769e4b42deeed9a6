/**
 * Keeps the `Autosave` of each day that is open or not completely saved. Unsaved text therefore survives when its page
 * closes, and all views of a day share the same text.
 */

import { create } from 'zustand'
import type { DayKey } from '#shared/day-key.ts'
import { useAppStore } from '../state/app-store.ts'
import { addPendingEditsSaver, forgetRefusedClose } from '../state/pending-edits.ts'
import { Autosave, type DayView, type Journal } from './autosave.ts'

const openDays = new Map<DayKey, Autosave>()
let removeSaver: (() => void) | undefined

/** Why the text of a day could not be saved. Null again as soon as everything is saved. */
export const useSaveFailure = create<{ failure: string | null }>(() => ({ failure: null }))

/** Returns the day's `Autosave`, and creates it if there is none. */
export function openDay(day: DayKey, journal: Journal): Autosave {
  return openDays.get(day) ?? trackDay(new Autosave(day, journal))
}

/** Registers a view of the day. Returns a function that removes it. */
export function addDayView(autosave: Autosave, view: DayView): () => void {
  if (!openDays.has(autosave.day)) trackDay(autosave)
  return autosave.addView(view)
}

function trackDay(autosave: Autosave): Autosave {
  openDays.set(autosave.day, autosave)
  removeSaver ??= addPendingEditsSaver(saveOpenDays)
  const stopListening = autosave.subscribe(() => {
    if (autosave.canBeDropped) {
      stopListening()
      openDays.delete(autosave.day)
    }
    if (openDays.size === 0) {
      removeSaver?.()
      removeSaver = undefined
    }
    publishSaveFailure([...openDays.values()].find(({ state }) => state.failure !== null)?.state.failure ?? null)
  })
  return autosave
}

/**
 * Publishes why a text could not be saved. While the journal is locked, every save fails: instead of that error, the
 * earlier reason is kept, or a message says that the text will be saved after unlocking.
 */
function publishSaveFailure(reason: string | null) {
  const shownFailure = useSaveFailure.getState().failure
  const isLocked = useAppStore.getState().appState === 'APP_LOCKED'
  const failure =
    reason && isLocked ? (shownFailure ?? 'Your last words will be saved once your journal is open.') : reason
  if (failure === shownFailure) return
  useSaveFailure.setState({ failure })
  if (failure === null) forgetRefusedClose()
}

async function saveOpenDays(): Promise<void> {
  const saves = await Promise.allSettled([...openDays.values()].map((day) => day.flush()))
  const failure = saves.find((save) => save.status === 'rejected')
  if (failure) throw failure.reason
}

useAppStore.subscribe((state, previousState) => {
  if (previousState.user !== null && previousState.user.id !== state.user?.id) {
    // Text of one user must never be saved in the journal of another.
    for (const day of [...openDays.values()]) day.discard()
  } else if (previousState.appState === 'APP_LOCKED' && state.appState !== 'APP_LOCKED') {
    saveOpenDays().catch(() => {}) // each `Autosave` publishes its error
  }
})
