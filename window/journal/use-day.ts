import { useQueryClient } from '@tanstack/react-query'
import { type RefObject, useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import type { Entry } from '#shared/entries.ts'
import type { EntryBlock } from '#shared/entry-document.ts'
import { useDeleteEntry, useEntryByDate, useMarkEntryFinished, useSaveEntry } from '../data/entries.ts'
import { replaceEntry } from '../data/entry-caches.ts'
import { queryKeys } from '../data/query-keys.ts'
import { entriesRepository } from '../data/repositories.ts'
import type { JournalEditorHandle } from '../editor/journal-editor.tsx'
import { useAppStore } from '../state/app-store.ts'
import { toast } from '../ui/toast.tsx'
import type { Autosave, DayState, DayView, Journal } from './autosave.ts'
import { enterDay, openDay } from './open-days.ts'

const WRITING_NOTICE_INTERVAL_MS = 1000

export interface Day extends DayState {
  day: DayKey
  autosave: Autosave
  /** Whether this view may change the text now. */
  isWritable: boolean
  /** Why there is no entry to show. */
  error: Error | null
  reload: () => void
  editor: RefObject<JournalEditorHandle | null>
  write: (text: EntryBlock[]) => void
  /** From the first letter until the pointer moves. */
  isTyping: boolean
  addImage: (file: File, blockId: string) => Promise<{ name: string; url: string }>
}

/** A day of the journal, shown in this view. The view belongs to one day for good. */
export function useDay(day: DayKey): Day {
  const editor = useRef<JournalEditorHandle>(null)
  const journal = useJournal()
  const [autosave] = useState(() => openDay(day, journal))
  const [view] = useState<DayView>(() => ({
    takeText: (text) => editor.current?.takeText(text) ?? false,
    removeImages: (blockIds) => editor.current?.removeImages(blockIds),
    imagesRefused: (reason) => toast.error(reason, { duration: 10_000 }),
  }))
  useEffect(() => enterDay(autosave, view), [autosave, view])

  const state = useSyncExternalStore(autosave.subscribe, () => autosave.state)
  const { error, refetch } = useTakenEntry(autosave, state)

  const { edition } = state
  const { isTyping, noticeTyping } = useTyping(edition)
  const write = useCallback(
    (text: EntryBlock[]) => {
      if (autosave.write(text, view, edition)) noticeTyping()
    },
    [autosave, view, edition, noticeTyping],
  )
  const addImage = useCallback(
    (file: File, blockId: string) => autosave.addImage(file, blockId, view),
    [autosave, view],
  )

  return {
    ...state,
    day,
    autosave,
    editor,
    write,
    isTyping,
    addImage,
    isWritable: state.writer === view,
    error: state.entry === undefined ? error : null,
    reload: () => void refetch(),
  }
}

/**
 * Hands the day what the cache brings, as soon as it can take it. A page begins only with a text that was read for it: what
 * is typed over an outdated one would replace the newer.
 */
function useTakenEntry(autosave: Autosave, { entry, isSettled }: DayState) {
  const cache = useQueryClient()
  const { error, refetch, dataUpdatedAt, isFetchedAfterMount } = useEntryByDate(autosave.day)
  const isOutdated = entry === undefined && (!isFetchedAfterMount || error !== null)

  useEffect(() => {
    if (!isFetchedAfterMount) void refetch({ cancelRefetch: false })
  }, [isFetchedAfterMount, refetch])

  // Also when the day has settled: it may have had to wait.
  useEffect(() => {
    // What was drawn may be older than what the cache holds by now, and a locked journal answers as if it were empty.
    const known = cache.getQueryData<Entry | null>(queryKeys.entry.byDate(autosave.day))
    if (known !== undefined && !isOutdated && isJournalOpen()) autosave.take(known)
  }, [autosave, cache, dataUpdatedAt, isSettled, isOutdated])

  return { error, refetch }
}

const isJournalOpen = () => useAppStore.getState().appState.startsWith('APP_UNLOCKED')

function useJournal(): Journal {
  const cache = useQueryClient()
  const { mutateAsync: save } = useSaveEntry()
  const { mutateAsync: markFinished } = useMarkEntryFinished()
  const { mutateAsync: remove } = useDeleteEntry()
  return useMemo(
    () => ({
      save: (date, content, grownFrom) => save({ date, content, grownFrom }),
      async read(day) {
        const entry = await entriesRepository.getByDate(day)
        if (!isJournalOpen()) throw new Error('Not authenticated') // a locked journal answers as if it were empty
        return entry
      },
      setFinished: (entryId, dateKey, isFinished, updatedAt) =>
        markFinished({ entryId, dateKey, isFinished, updatedAt }),
      async delete(entryId, day) {
        await remove(entryId)
        replaceEntry(cache, entryId, day, null) // also when the cache did not know which day it was
      },
      importImage: (image) => attachments.importImage(image),
    }),
    [cache, save, markFinished, remove],
  )
}

/** Sync waits while someone writes, and the title bar steps back. */
function useTyping(edition: number) {
  const [typedEdition, setTypedEdition] = useState<number | null>(null)
  const isTyping = typedEdition === edition
  const noticedAt = useRef(Number.NEGATIVE_INFINITY)

  const noticeTyping = useCallback(() => {
    setTypedEdition(edition)
    const now = performance.now()
    if (now - noticedAt.current < WRITING_NOTICE_INTERVAL_MS) return
    noticedAt.current = now
    globalThis.sync?.notifyWritingActivity({ source: 'journal' })
  }, [edition])

  useEffect(() => {
    if (!isTyping) return
    const stop = () => setTypedEdition(null)
    window.addEventListener('pointermove', stop, { once: true })
    return () => window.removeEventListener('pointermove', stop)
  }, [isTyping])

  return { isTyping, noticeTyping }
}
