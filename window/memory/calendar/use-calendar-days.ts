import { replaceEqualDeep } from '@tanstack/react-query'
import { endOfMonth } from 'date-fns'
import { useMemo, useRef } from 'react'
import type { EntrySchedulingStatus } from '#shared/analysis.ts'
import { type DayKey, toDayKey } from '#shared/day-key.ts'
import type { EntryAttachmentReference, EntryMetadata } from '#shared/entries.ts'
import { useEntrySchedulingByDates } from '../../data/analysis.ts'
import { useEntriesMetadataInRange, useEntryImagePreviewsInRange } from '../../data/entries.ts'
import { useJournalChats } from '../../data/entry-chats.ts'
import { calendarMonthAt } from './months.ts'

export interface CalendarDayData {
  entry: EntryMetadata
  analysis: EntrySchedulingStatus['kind'] | undefined
  /** Where its analysis stands is still being looked up. */
  isCheckingAnalysis: boolean
  photos: EntryAttachmentReference[]
}

export type CalendarDays = Record<DayKey, CalendarDayData>

const keepPrevious = { preservePreviousData: true }

/** What is known of the days in some months. While others load, the last ones stay. */
export function useCalendarDays(months: number[]) {
  const from = toDayKey(calendarMonthAt(months[0] ?? 0))
  const to = toDayKey(endOfMonth(calendarMonthAt(months.at(-1) ?? 0)))
  const entries = useEntriesMetadataInRange(from, to, keepPrevious)
  const chats = useJournalChats(from, to, keepPrevious)
  const { data: previews } = useEntryImagePreviewsInRange(from, to, keepPrevious)
  const finished = useMemo(() => entries.data?.filter((entry) => entry.is_finished) ?? [], [entries.data])
  const {
    data: statuses,
    isLoading,
    isPlaceholderData,
  } = useEntrySchedulingByDates(
    finished.map(({ entry_date }) => entry_date),
    keepPrevious,
  )

  // A day of which nothing new is known stays the same object, and is not drawn again.
  const last = useRef<CalendarDays>({})
  const days = useMemo(() => {
    const photosOf = new Map(previews?.map(({ entry_id, images }) => [entry_id, images]))
    const found = entries.data?.map((entry) => {
      const analysis = statuses?.[entry.entry_date]?.kind
      const isCheckingAnalysis = !analysis && entry.is_finished && (isLoading || isPlaceholderData)
      return [entry.entry_date, { entry, analysis, isCheckingAnalysis, photos: photosOf.get(entry.id) ?? [] }]
    })
    last.current = replaceEqualDeep(last.current, Object.fromEntries(found ?? []))
    return last.current
  }, [entries.data, previews, statuses, isLoading, isPlaceholderData])

  const chatCounts = useMemo(() => {
    const counts = new Map<DayKey, number>()
    for (const { date } of chats.data ?? []) counts.set(date, (counts.get(date) ?? 0) + 1)
    return counts
  }, [chats.data])
  return { days, chatCounts, entries, chats }
}
