/**
 * The days that the window shows, and those that are not all in the journal yet: their text outlives the page that it was
 * written on. Places that show the same day share it.
 */

import { create } from 'zustand'
import type { DayKey } from '#shared/day-key.ts'
import { useAppStore } from '../state/app-store.ts'
import { addPendingEditsSaver, forgetRefusedClose } from '../state/pending-edits.ts'
import { Autosave, type DayView, type Journal } from './autosave.ts'

const openDays = new Map<DayKey, Autosave>()
let stopOffering: (() => void) | undefined

/** Why a day's text is not in the journal, as long as it is not. */
export const useSaveFailure = create<{ failure: string | null }>(() => ({ failure: null }))

export function openDay(day: DayKey, journal: Journal): Autosave {
  return openDays.get(day) ?? keep(new Autosave(day, journal))
}

/** Answers how the view leaves again. */
export function enterDay(autosave: Autosave, view: DayView): () => void {
  if (!openDays.has(autosave.day)) keep(autosave)
  return autosave.enter(view)
}

function keep(autosave: Autosave): Autosave {
  openDays.set(autosave.day, autosave)
  stopOffering ??= addPendingEditsSaver(saveOpenDays)
  const stopListening = autosave.subscribe(() => {
    if (autosave.isDone) {
      stopListening()
      openDays.delete(autosave.day)
    }
    if (openDays.size === 0) {
      stopOffering?.()
      stopOffering = undefined
    }
    showFailure([...openDays.values()].find(({ state }) => state.failure !== null)?.state.failure ?? null)
  })
  return autosave
}

/** That the journal is locked is no reason by itself: the text is saved as soon as it opens again. */
function showFailure(reason: string | null) {
  const known = useSaveFailure.getState().failure
  const isLocked = useAppStore.getState().appState === 'APP_LOCKED'
  const failure = reason && isLocked ? (known ?? 'Your last words will be saved once your journal is open.') : reason
  if (failure === known) return
  useSaveFailure.setState({ failure })
  if (failure === null) forgetRefusedClose()
}

async function saveOpenDays(): Promise<void> {
  const saves = await Promise.allSettled([...openDays.values()].map((day) => day.flush()))
  const failure = saves.find((save) => save.status === 'rejected')
  if (failure) throw failure.reason
}

useAppStore.subscribe((now, before) => {
  if (before.user !== null && before.user.id !== now.user?.id) {
    // What one person wrote must not end in the journal of another.
    for (const day of [...openDays.values()]) day.discard()
  } else if (before.appState === 'APP_LOCKED' && now.appState !== 'APP_LOCKED') {
    saveOpenDays().catch(() => {}) // shown by the days themselves
  }
})
