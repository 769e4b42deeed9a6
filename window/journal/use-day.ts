import { useQueryClient } from '@tanstack/react-query'
import { type RefObject, useCallback, useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react'
import type { DayKey } from '#shared/day-key.ts'
import type { Entry } from '#shared/entries.ts'
import type { EntryBlock } from '#shared/entry-document.ts'
import { useDeleteEntry, useEntryByDate, useMarkEntryFinished, useSaveEntry } from '../data/entries.ts'
import { setCachedEntry } from '../data/entry-caches.ts'
import { queryKeys } from '../data/query-keys.ts'
import { entriesRepository } from '../data/repositories.ts'
import type { JournalEditorHandle } from '../editor/journal-editor.tsx'
import { useAppStore } from '../state/app-store.ts'
import { toast } from '../ui/toast.tsx'
import type { Autosave, DayState, DayView, Journal } from './autosave.ts'
import { addDayView, getAutosave } from './open-days.ts'

const TYPING_REPORT_INTERVAL_MS = 1000

export interface Day extends DayState {
  day: DayKey
  autosave: Autosave
  /** Whether this view may change the text now. */
  isWritable: boolean
  /** Why the entry could not be read, or null. */
  error: Error | null
  reload: () => void
  editor: RefObject<JournalEditorHandle | null>
  updateText: (text: EntryBlock[]) => void
  /** True from the first typed letter until the mouse moves. */
  isTyping: boolean
  addImage: (file: File, blockId: string) => Promise<{ name: string; url: string }>
}

/** Opens a day in the calling component. The component can't switch to another day, so use the day as its `key`. */
export function useDay(day: DayKey): Day {
  const journal = useJournalRequests()
  const [autosave] = useState(() => getAutosave(day, journal))
  const { editor, view } = useEditorForAutosave(autosave)
  const state = useSyncExternalStore(autosave.subscribe, () => autosave.state)
  const { error, refetch } = useEntryUpdates(autosave, state)
  const { isTyping, updateText } = useTextUpdates(autosave, view, state.editorKey)
  const addImage = useCallback(
    (file: File, blockId: string) => autosave.addImage(file, blockId, view),
    [autosave, view],
  )

  return {
    ...state,
    day,
    autosave,
    editor,
    updateText,
    isTyping,
    addImage,
    isWritable: state.editableView === view,
    error: state.entry === undefined ? error : null,
    reload: () => void refetch(),
  }
}

/** Registers the calling component as a view of the day, so that `Autosave` can update its editor. */
function useEditorForAutosave(autosave: Autosave) {
  const editor = useRef<JournalEditorHandle>(null)
  const [view] = useState<DayView>(() => ({
    replaceText: (text) => editor.current?.replaceText(text) ?? false,
    removeImages: (blockIds) => editor.current?.removeImages(blockIds),
    showImageError: (reason) => toast.error(reason, { duration: 10_000 }),
  }))
  useEffect(() => addDayView(autosave, view), [autosave, view])
  return { editor, view }
}

/** Passes the text of this view's editor to `Autosave` after each change. */
function useTextUpdates(autosave: Autosave, view: DayView, editorKey: number) {
  const { isTyping, reportTyping } = useTyping(editorKey)
  const updateText = useCallback(
    (text: EntryBlock[]) => {
      const hasChanged = autosave.updateText(text, view, editorKey)
      if (hasChanged) reportTyping()
    },
    [autosave, view, editorKey, reportTyping],
  )
  return { isTyping, updateText }
}

/**
 * Passes each new version of the day's entry from the query cache to the day's `Autosave`. The first version must have
 * been read after the page was opened, so that nobody starts to type in an outdated text.
 */
function useEntryUpdates(autosave: Autosave, { entry, isSettled }: DayState) {
  const cache = useQueryClient()
  const { error, refetch, dataUpdatedAt, isFetchedAfterMount } = useEntryByDate(autosave.day)
  const hasReceivedEntry = entry !== undefined
  const isCacheUpToDate = isFetchedAfterMount && error === null
  const canUseCache = hasReceivedEntry || isCacheUpToDate

  useEffect(() => {
    if (!isFetchedAfterMount) void refetch({ cancelRefetch: false })
  }, [isFetchedAfterMount, refetch])

  // While an `Autosave` is busy, it ignores newer entries. This effect therefore runs again as soon as everything is
  // saved (`isSettled`).
  useEffect(() => {
    // The cache may already hold a newer entry than the one that was rendered. While the journal is locked, every day
    // looks empty, so ignore the cache during that time.
    const cachedEntry = cache.getQueryData<Entry | null>(queryKeys.entry.byDate(autosave.day))
    if (cachedEntry !== undefined && canUseCache && isJournalOpen()) autosave.receiveEntry(cachedEntry)
  }, [autosave, cache, dataUpdatedAt, isSettled, canUseCache])

  return { error, refetch }
}

const isJournalOpen = () => useAppStore.getState().appState.startsWith('APP_UNLOCKED')

function useJournalRequests(): Journal {
  const cache = useQueryClient()
  const { mutateAsync: save } = useSaveEntry()
  const { mutateAsync: markFinished } = useMarkEntryFinished()
  const { mutateAsync: remove } = useDeleteEntry()
  return useMemo(
    () => ({
      save: (date, content, baseUpdatedAt) => save({ date, content, baseUpdatedAt }),
      async read(day) {
        const entry = await entriesRepository.getByDate(day)
        if (!isJournalOpen()) throw new Error('Not authenticated') // a locked journal returns null for every day
        return entry
      },
      setFinished: (entryId, dateKey, isFinished, updatedAt) =>
        markFinished({ entryId, dateKey, isFinished, updatedAt }),
      async delete(entryId, day) {
        await remove(entryId)
        setCachedEntry(cache, entryId, day, null) // `useDeleteEntry` can do this only if the cache knows the entry's day
      },
      importImage: (image) => attachments.importImage(image),
    }),
    [cache, save, markFinished, remove],
  )
}

/** Tracks whether the user is typing. While they are, sync is postponed and the title bar fades out. */
function useTyping(editorKey: number) {
  /**
   * The key of the editor in which the user is typing. When a new editor replaces it, the user no longer counts as
   * typing.
   */
  const [typingEditorKey, setTypingEditorKey] = useState<number | null>(null)
  const isTyping = typingEditorKey === editorKey
  const lastReportTime = useRef(Number.NEGATIVE_INFINITY)

  const reportTyping = useCallback(() => {
    setTypingEditorKey(editorKey)
    const now = performance.now()
    const wasReportedRecently = now - lastReportTime.current < TYPING_REPORT_INTERVAL_MS
    if (wasReportedRecently) return
    lastReportTime.current = now
    globalThis.sync?.notifyWritingActivity({ source: 'journal' })
  }, [editorKey])

  useEffect(() => {
    if (!isTyping) return
    const stop = () => setTypingEditorKey(null)
    window.addEventListener('pointermove', stop, { once: true })
    return () => window.removeEventListener('pointermove', stop)
  }, [isTyping])

  return { isTyping, reportTyping }
}
