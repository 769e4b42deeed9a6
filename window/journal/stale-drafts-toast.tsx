/**
 * Reminds the user of older entries that were never finished. Only finished entries are analysed, so these would stay
 * missing from the journal's moments and threads.
 */

import { X } from 'lucide-react'
import { createContext, type ReactNode, useCallback, useContext, useEffect, useRef, useState } from 'react'
import { toDayKey } from '#shared/day-key.ts'
import type { StaleDraft } from '#shared/entries.ts'
import { pluralize } from '#shared/pluralize.ts'
import { hasDatabaseApi } from '../data/database-api.ts'
import { fetchStaleDrafts, useFinishEntries } from '../data/entries.ts'
import { savePendingEdits } from '../state/pending-edits.ts'
import { Button } from '../ui/button.tsx'
import { Toaster, toast } from '../ui/toast.tsx'
import { useSaveFailure } from './open-days.ts'

const TOAST_ID = 'stale-draft-entries'
const DISMISSED_KEY = 'orvale:stale-drafts-reminder-dismissed'
const STALE_AFTER_MS = 12 * 60 * 60 * 1000
const RESULT_TOAST_DURATION_MS = 4000

interface StaleDraftsReminder {
  staleDraftCount: number
  hasCompletedInitialCheck: boolean
  isStaleDraftsToastOpen: boolean
  /** Marks all stale drafts (unfinished entries of earlier days) as finished, and shows the result in a toast. */
  finishStaleDrafts(): Promise<void>
  isFinishingDrafts: boolean
  /** Reads the stale drafts again without opening the reminder. Returns whether that succeeded. */
  refreshStaleDrafts(): Promise<boolean>
}

const StaleDraftsContext = createContext<StaleDraftsReminder | null>(null)

export function useStaleDraftsToast(): StaleDraftsReminder {
  const reminder = useContext(StaleDraftsContext)
  if (!reminder) throw new Error('useStaleDraftsToast must be used within StaleDraftsToastProvider')
  return reminder
}

/**
 * Shows the reminder of unfinished entries and provides its state. Also contains the `Toaster` for all toasts of the
 * unlocked journal.
 */
export function StaleDraftsToastProvider({ children }: { children: ReactNode }) {
  const { reminder, dismiss } = useStaleDraftsReminder()
  const { isStaleDraftsToastOpen } = reminder
  const isSaveFailing = useSaveFailure(({ failure }) => failure !== null)

  useEffect(() => {
    if (!isStaleDraftsToastOpen) return
    const options = { id: TOAST_ID, duration: Number.POSITIVE_INFINITY, dismissible: false, unstyled: true }
    toast.custom(() => <ReminderToast onDismiss={dismiss} />, options)
    return () => void toast.dismiss(TOAST_ID)
  }, [isStaleDraftsToastOpen, dismiss])

  return (
    <StaleDraftsContext value={reminder}>
      {children}
      <Toaster className={isSaveFailing ? 'invisible' : undefined} />
    </StaleDraftsContext>
  )
}

/**
 * When the journal is opened, reads the stale drafts: unfinished entries of earlier days. Returns the state of the
 * reminder, and a function that dismisses the reminder.
 */
function useStaleDraftsReminder() {
  const [drafts, setDrafts] = useState<StaleDraft[]>([])
  const [isOpen, setIsOpen] = useState(false)
  const [hasCompletedInitialCheck, setHasCompletedInitialCheck] = useState(false)

  useEffect(() => {
    let isCurrent = true
    void readStaleDrafts().then((staleDrafts) => {
      if (!isCurrent) return
      if (staleDrafts) {
        setDrafts(staleDrafts)
        setIsOpen(staleDrafts.length > 0 && !wasReminderDismissed())
      }
      setHasCompletedInitialCheck(true)
    })
    return () => {
      isCurrent = false
    }
  }, [])

  const updateDrafts = useCallback((staleDrafts: StaleDraft[]) => {
    setDrafts(staleDrafts)
    if (staleDrafts.length === 0) setIsOpen(false)
  }, [])
  const refreshStaleDrafts = useCallback(async () => {
    const staleDrafts = await readStaleDrafts()
    if (staleDrafts) updateDrafts(staleDrafts)
    return staleDrafts !== null
  }, [updateDrafts])
  const { finishStaleDrafts, isFinishingDrafts } = useFinishDrafts(drafts, updateDrafts)

  const dismiss = useCallback(() => {
    rememberDismissal()
    setIsOpen(false)
  }, [])

  const reminder: StaleDraftsReminder = {
    staleDraftCount: drafts.length,
    hasCompletedInitialCheck,
    isStaleDraftsToastOpen: isOpen && drafts.length > 0,
    finishStaleDrafts,
    isFinishingDrafts,
    refreshStaleDrafts,
  }
  return { reminder, dismiss }
}

function useFinishDrafts(drafts: StaleDraft[], updateDrafts: (staleDrafts: StaleDraft[]) => void) {
  const [isFinishingDrafts, setIsFinishingDrafts] = useState(false)
  const isFinishing = useRef(false) // known immediately, so that a double click finishes the drafts only once
  const { mutateAsync: finishEntries } = useFinishEntries()

  const finishStaleDrafts = useCallback(async () => {
    if (drafts.length === 0 || isFinishing.current) return
    isFinishing.current = true
    setIsFinishingDrafts(true)
    try {
      // The open page must be saved first, since a finished entry can't be changed any more.
      const isSaved = await savePendingEdits().then(
        () => true,
        () => false, // the page shows the error itself
      )
      if (isSaved) updateDrafts(await finishDrafts(drafts, finishEntries))
    } finally {
      isFinishing.current = false
      setIsFinishingDrafts(false)
    }
  }, [drafts, finishEntries, updateDrafts])

  return { finishStaleDrafts, isFinishingDrafts }
}

function ReminderToast({ onDismiss }: { onDismiss: () => void }) {
  const { staleDraftCount: count, finishStaleDrafts, isFinishingDrafts } = useStaleDraftsToast()
  return (
    <div
      role="status"
      data-standing
      className="flex w-max max-w-(--width) items-center gap-2 rounded-card bg-raised py-2 pr-2 pl-4 font-ui text-ui text-ink shadow-float"
    >
      <p className="mr-2 min-w-0 flex-1 font-medium">
        {pluralize(count, 'You have an unfinished entry', `You have ${count} unfinished entries`)}
      </p>
      <Button size="sm" variant="secondary" disabled={isFinishingDrafts} onClick={() => void finishStaleDrafts()}>
        {isFinishingDrafts ? 'Finishing…' : pluralize(count, 'Finish', 'Finish all')}
      </Button>
      <Button size="icon-sm" variant="ghost" aria-label="Dismiss unfinished entries reminder" onClick={onDismiss}>
        <X className="size-3.5" />
      </Button>
    </div>
  )
}

/** Finishes the drafts and shows the result in a toast. Returns the drafts that are still unfinished. */
async function finishDrafts(drafts: StaleDraft[], finishEntries: FinishEntries): Promise<StaleDraft[]> {
  const { remainingDrafts, finishedCount } = await tryToFinishDrafts(drafts, finishEntries)
  // The remaining drafts can include some that have only become stale in the meantime. Only a draft that should have
  // been finished counts as a failure.
  const isRequestedDraftLeft = remainingDrafts.some(({ id }) => drafts.some((draft) => draft.id === id))
  if (isRequestedDraftLeft) {
    toast.error('Couldn’t finish entries. Please try again.', { duration: RESULT_TOAST_DURATION_MS })
  } else if (finishedCount > 0) {
    const noun = pluralize(finishedCount, 'entry', 'entries')
    toast.success(`Marked ${finishedCount} ${noun} as finished`, { duration: RESULT_TOAST_DURATION_MS })
  }
  return remainingDrafts
}

type FinishEntries = ReturnType<typeof useFinishEntries>['mutateAsync']

async function tryToFinishDrafts(drafts: StaleDraft[], finishEntries: FinishEntries) {
  try {
    const { success, count } = await finishEntries(drafts.map(({ id }) => id))
    if (success) return { remainingDrafts: [], finishedCount: count }
    // Some drafts may have been finished or deleted on another device, which isn't an error. Read again which drafts
    // are left.
    return { remainingDrafts: (await readStaleDrafts()) ?? drafts, finishedCount: count }
  } catch {
    return { remainingDrafts: drafts, finishedCount: 0 }
  }
}

/** Returns null if the drafts could not be read. */
async function readStaleDrafts(): Promise<StaleDraft[] | null> {
  if (!hasDatabaseApi()) return null
  try {
    const { beforeEntryDate, updatedAtBefore } = staleDraftsCutoff()
    return await fetchStaleDrafts(beforeEntryDate, updatedAtBefore)
  } catch (error) {
    console.error('[AutoFinishStaleDraftsToast] Failed to fetch stale drafts:', error)
    return null
  }
}

/**
 * Returns the limits for finding stale drafts. A draft is stale if it belongs to an earlier day and hasn't been changed
 * for twelve hours. Without the second condition, someone who writes past midnight would be reminded while typing.
 */
export function staleDraftsCutoff(now = new Date()) {
  return { beforeEntryDate: toDayKey(now), updatedAtBefore: new Date(now.getTime() - STALE_AFTER_MS).toISOString() }
}

function wasReminderDismissed(): boolean {
  try {
    return sessionStorage.getItem(DISMISSED_KEY) === 'true'
  } catch {
    return false
  }
}

function rememberDismissal(): void {
  try {
    sessionStorage.setItem(DISMISSED_KEY, 'true')
  } catch {
    // Without session storage, the reminder appears again after the next unlock.
  }
}
