import { replaceEqualDeep } from '@tanstack/react-query'
import { endOfMonth } from 'date-fns'
import { useMemo, useRef } from 'react'
import type { EntrySchedulingStatus } from '#shared/analysis.ts'
import { type DayKey, toDayKey } from '#shared/day-key.ts'
import type { EntryAttachmentReference, EntryImagePreview, EntryMetadata } from '#shared/entries.ts'
import { useEntrySchedulingByDates } from '../../data/analysis.ts'
import { useEntriesMetadataInRange, useEntryImagePreviewsInRange } from '../../data/entries.ts'
import { useJournalChats } from '../../data/entry-chats.ts'
import { calendarMonthAt } from './months.ts'

export interface CalendarDayData {
  entry: EntryMetadata
  analysis: EntrySchedulingStatus['kind'] | undefined
  /** Whether the status of the analysis is still loading. */
  isCheckingAnalysis: boolean
  images: EntryAttachmentReference[]
}

export type CalendarDays = Record<DayKey, CalendarDayData>

const keepPrevious = { preservePreviousData: true }

/**
 * Reads the entries, images, analysis statuses and chat counts of all days in the given months. While other months
 * load, the previous data is kept.
 */
export function useCalendarDays(months: number[]) {
  const from = toDayKey(calendarMonthAt(months[0] ?? 0))
  const to = toDayKey(endOfMonth(calendarMonthAt(months.at(-1) ?? 0)))
  const entries = useEntriesMetadataInRange(from, to, keepPrevious)
  const chats = useJournalChats(from, to, keepPrevious)
  const { data: previews } = useEntryImagePreviewsInRange(from, to, keepPrevious)
  const finishedEntries = useMemo(() => entries.data?.filter((entry) => entry.is_finished) ?? [], [entries.data])
  const scheduling = useEntrySchedulingByDates(
    finishedEntries.map(({ entry_date }) => entry_date),
    keepPrevious,
  )
  const statuses = scheduling.data
  const areStatusesLoading = scheduling.isLoading || scheduling.isPlaceholderData

  // `replaceEqualDeep` keeps the objects of unchanged days, so that these days aren't rendered again.
  const previousDays = useRef<CalendarDays>({})
  const days = useMemo(() => {
    const newDays = createCalendarDays({ entries: entries.data, previews, statuses, areStatusesLoading })
    previousDays.current = replaceEqualDeep(previousDays.current, newDays)
    return previousDays.current
  }, [entries.data, previews, statuses, areStatusesLoading])

  const chatCounts = useMemo(() => {
    const counts = new Map<DayKey, number>()
    for (const { date } of chats.data ?? []) counts.set(date, (counts.get(date) ?? 0) + 1)
    return counts
  }, [chats.data])
  return { days, chatCounts, entries, chats }
}

interface CalendarDaysInput {
  entries: EntryMetadata[] | undefined
  previews: EntryImagePreview[] | undefined
  statuses: Record<DayKey, EntrySchedulingStatus> | undefined
  areStatusesLoading: boolean
}

function createCalendarDays({ entries, previews, statuses, areStatusesLoading }: CalendarDaysInput): CalendarDays {
  const imagesByEntry = new Map(previews?.map(({ entry_id, images }) => [entry_id, images]))
  const days: CalendarDays = {}
  for (const entry of entries ?? []) {
    const analysis = statuses?.[entry.entry_date]?.kind
    const isCheckingAnalysis = !analysis && entry.is_finished && areStatusesLoading
    const images = imagesByEntry.get(entry.id) ?? []
    days[entry.entry_date] = { entry, analysis, isCheckingAnalysis, images }
  }
  return days
}
