/**
 * The window's one list of what may still have to be saved. The main process asks for it before the journal closes or
 * locks, and so does whoever acts on whole entries.
 */

import { create } from 'zustand'
import { CLOSING_TIMEOUT_MS } from '#shared/closing-timeout.ts'
import { toast } from '../ui/toast.tsx'

type Saver = () => Promise<unknown>

const savers = new Set<Saver>()
/** Whether the last attempt to close failed. A standing notice of what could not be saved hides all later ones. */
export const useRefusedClose = create<{ isRefused: boolean }>(() => ({ isRefused: false }))

const REFUSAL_ID = 'close-refused'
export const CLOSE_REFUSED = 'Couldn’t save your entry. Please try closing again.'

/** What could not be saved is saved now. */
export function forgetRefusedClose(): void {
  if (!useRefusedClose.getState().isRefused) return
  useRefusedClose.setState({ isRefused: false })
  toast.dismiss(REFUSAL_ID) // it may have waited behind the standing notice
}

let stopAnswering: (() => void) | undefined

/** Answers a function that takes the saver out again. */
export function addPendingEditsSaver(save: Saver): () => void {
  savers.add(save)
  stopAnswering ??= globalThis.shellAPI?.onSavePendingEdits?.(saveBeforeClosing)
  return () => {
    savers.delete(save)
    if (savers.size > 0) return
    stopAnswering?.()
    stopAnswering = undefined
  }
}

/** Fails when something could not be saved, but only after everything else was. */
export async function savePendingEdits(): Promise<void> {
  const saves = await Promise.allSettled([...savers].map(async (save) => save()))
  const failure = saves.find((save) => save.status === 'rejected')
  if (failure) throw failure.reason
}

async function saveBeforeClosing(): Promise<void> {
  // Many photos on their way into the journal take longer than the program waits.
  const late = setTimeout(() => {
    toast.info('Your entry is still being saved. Please close again in a moment.', { id: REFUSAL_ID, duration: 4000 })
  }, CLOSING_TIMEOUT_MS)
  try {
    await savePendingEdits()
    forgetRefusedClose()
  } catch (error) {
    useRefusedClose.setState({ isRefused: true })
    toast.error(CLOSE_REFUSED, { id: REFUSAL_ID, duration: 4000 })
    throw error
  } finally {
    clearTimeout(late)
  }
}
