/**
 * Saves what the user is still editing. Each editor registers a function that saves its changes. All of these functions
 * are called before the journal closes or locks, and before unfinished entries are marked as finished, because finished
 * entries can't be changed.
 */

import { create } from 'zustand'
import { SAVE_TIMEOUT_MS } from '#shared/save-timeout.ts'
import { toast } from '../ui/toast.tsx'

type Saver = () => Promise<unknown>

const savers = new Set<Saver>()
/**
 * Whether the window stayed open because saving has failed. A toast tells the user about this. `SaveFailureToast` can
 * hide that toast, and then shows the same message itself.
 */
export const useCloseFailure = create<{ hasFailed: boolean }>(() => ({ hasFailed: false }))

const CLOSE_TOAST_ID = 'close-refused'
export const CLOSE_FAILED_MESSAGE = 'Couldn’t save your entry. Please try closing again.'

/** Removes the message that the window could not be closed. Call this when everything is saved. */
export function clearCloseFailure(): void {
  if (!useCloseFailure.getState().hasFailed) return
  useCloseFailure.setState({ hasFailed: false })
  toast.dismiss(CLOSE_TOAST_ID) // `SaveFailureToast` may have hidden it until now
}

let stopListening: (() => void) | undefined

/** Registers a function that saves pending edits. Returns a function that removes it. */
export function addPendingEditsSaver(save: Saver): () => void {
  savers.add(save)
  stopListening ??= globalThis.shellAPI?.onSavePendingEdits?.(saveBeforeClosing)
  return () => {
    savers.delete(save)
    if (savers.size > 0) return
    stopListening?.()
    stopListening = undefined
  }
}

/**
 * Saves all pending edits. If a save fails, this function throws its error, but only after all other saves have
 * finished.
 */
export async function savePendingEdits(): Promise<void> {
  const saves = await Promise.allSettled([...savers].map(async (save) => save()))
  const failure = saves.find((save) => save.status === 'rejected')
  if (failure) throw failure.reason
}

async function saveBeforeClosing(): Promise<void> {
  // Saving many images can take longer than the main process waits. The window then stays open, and this toast tells
  // the user why.
  const slowSaveTimer = setTimeout(() => {
    toast.info('Your entry is still being saved. Please close again in a moment.', {
      id: CLOSE_TOAST_ID,
      duration: 4000,
    })
  }, SAVE_TIMEOUT_MS)
  try {
    await savePendingEdits()
    clearCloseFailure()
  } catch (error) {
    useCloseFailure.setState({ hasFailed: true })
    toast.error(CLOSE_FAILED_MESSAGE, { id: CLOSE_TOAST_ID, duration: 4000 })
    throw error
  } finally {
    clearTimeout(slowSaveTimer)
  }
}
