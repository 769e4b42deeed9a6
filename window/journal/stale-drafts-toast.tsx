/** Reminds of older days that were never finished, so that they don't stay outside the journal's memory for ever. */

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
const STALE_AFTER = 12 * 60 * 60 * 1000
const RESULT_DURATION = 4000

interface StaleDraftsReminder {
  staleDraftCount: number
  hasCompletedInitialCheck: boolean
  isStaleDraftsToastOpen: boolean
  /** Marks them all as finished, and says how it went. */
  finishStaleDrafts(): Promise<void>
  isFinishingDrafts: boolean
  /** Looks again without opening the reminder. Answers whether that worked. */
  refreshStaleDrafts(): Promise<boolean>
}

const Reminder = createContext<StaleDraftsReminder | null>(null)

export function useStaleDraftsToast(): StaleDraftsReminder {
  const reminder = useContext(Reminder)
  if (!reminder) throw new Error('useStaleDraftsToast must be used within StaleDraftsToastProvider')
  return reminder
}

/** Also holds the place where all toasts of the open journal appear. */
export function StaleDraftsToastProvider({ children }: { children: ReactNode }) {
  const [drafts, setDrafts] = useState<StaleDraft[]>([])
  const [isOpen, setIsOpen] = useState(false)
  const [hasCompletedInitialCheck, setHasCompletedInitialCheck] = useState(false)
  const [isFinishingDrafts, setIsFinishingDrafts] = useState(false)
  const isFinishing = useRef(false)
  const { mutateAsync: finishEntries } = useFinishEntries()
  const isStaleDraftsToastOpen = isOpen && drafts.length > 0
  const isSaveFailing = useSaveFailure(({ failure }) => failure !== null)

  const showDrafts = useCallback((found: StaleDraft[]) => {
    setDrafts(found)
    if (found.length === 0) setIsOpen(false)
  }, [])

  useEffect(() => {
    let isCurrent = true
    void readStaleDrafts().then((found) => {
      if (!isCurrent) return
      if (found) {
        setDrafts(found)
        setIsOpen(found.length > 0 && !wasDismissed())
      }
      setHasCompletedInitialCheck(true)
    })
    return () => {
      isCurrent = false
    }
  }, [])

  const refreshStaleDrafts = useCallback(async () => {
    const found = await readStaleDrafts()
    if (found) showDrafts(found)
    return found !== null
  }, [showDrafts])

  const finishStaleDrafts = useCallback(async () => {
    if (drafts.length === 0 || isFinishing.current) return
    isFinishing.current = true
    setIsFinishingDrafts(true)
    try {
      // A finished day would refuse what the open page has not saved yet.
      const isSaved = await savePendingEdits().then(
        () => true,
        () => false, // which the page has said itself
      )
      if (isSaved) showDrafts(await finish(drafts, finishEntries))
    } finally {
      isFinishing.current = false
      setIsFinishingDrafts(false)
    }
  }, [drafts, finishEntries, showDrafts])

  const dismiss = useCallback(() => {
    rememberDismissal()
    setIsOpen(false)
  }, [])

  useEffect(() => {
    if (!isStaleDraftsToastOpen) return
    const options = { id: TOAST_ID, duration: Number.POSITIVE_INFINITY, dismissible: false, unstyled: true }
    toast.custom(() => <ReminderLine onDismiss={dismiss} />, options)
    return () => void toast.dismiss(TOAST_ID)
  }, [isStaleDraftsToastOpen, dismiss])

  return (
    <Reminder
      value={{
        staleDraftCount: drafts.length,
        hasCompletedInitialCheck,
        isStaleDraftsToastOpen,
        finishStaleDrafts,
        isFinishingDrafts,
        refreshStaleDrafts,
      }}
    >
      {children}
      <Toaster className={isSaveFailing ? 'invisible' : undefined} />
    </Reminder>
  )
}

function ReminderLine({ onDismiss }: { onDismiss: () => void }) {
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

/** Answers what is left to finish. */
async function finish(
  drafts: StaleDraft[],
  finishEntries: ReturnType<typeof useFinishEntries>['mutateAsync'],
): Promise<StaleDraft[]> {
  const fail = (left: StaleDraft[]) => {
    toast.error('Couldn’t finish entries. Please try again.', { duration: RESULT_DURATION })
    return left
  }
  try {
    const { success, count } = await finishEntries(drafts.map(({ id }) => id))
    // Some may have been finished or deleted elsewhere in the meantime: then nothing is wrong.
    const left = success ? [] : ((await readStaleDrafts()) ?? drafts)
    if (left.length > 0) return fail(left)
    if (count > 0) {
      const noun = pluralize(count, 'entry', 'entries')
      toast.success(`Marked ${count} ${noun} as finished`, { duration: RESULT_DURATION })
    }
    return []
  } catch {
    return fail(drafts)
  }
}

/** Null when they could not be read. */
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

/** Someone who wrote past midnight is still writing. */
export function staleDraftsCutoff(now = new Date()) {
  return { beforeEntryDate: toDayKey(now), updatedAtBefore: new Date(now.getTime() - STALE_AFTER).toISOString() }
}

function wasDismissed(): boolean {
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
    // Then it comes back with the next unlock.
  }
}
