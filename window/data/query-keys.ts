/**
 * The keys of all cached queries. Invalidating a key also invalidates all keys that begin with it. To refresh a whole
 * group of queries, invalidate its key `root` or `…Root`.
 */

import type { DayKey, MonthKey } from '#shared/day-key.ts'
import type { PinTarget } from '#shared/pinned.ts'
import type { SearchOptions } from '#shared/search.ts'
import { type SynthesisPeriod, synthesisPeriodJobKey } from '#shared/synthesis.ts'

export const queryKeys = {
  settings: () => ['settings'],
  search: {
    root: () => ['global-search'],
    global: (query: string, { type, fromDate, toDate, sort, limit }: SearchOptions) => [
      'global-search',
      query.trim(),
      type,
      fromDate,
      toDate,
      sort,
      limit,
    ],
  },
  graph: {
    data: () => ['graph-data'],
    month: (month: MonthKey) => ['graph-data', month],
  },
  analysis: {
    activityStatus: () => ['analysis', 'activity-status'],
    entryStatusesRoot: () => ['analysis', 'entry-statuses'],
    entryStatuses: (entryIds: string[]) => ['analysis', 'entry-statuses', sortedUnique(entryIds)],
    entrySchedulingRoot: () => ['analysis', 'entry-scheduling'],
    entryScheduling: (day: DayKey) => ['analysis', 'entry-scheduling', day],
    entrySchedulingByDates: (days: DayKey[]) => ['analysis', 'entry-scheduling', 'by-dates', sortedUnique(days)],
  },
  entries: {
    metadataInRangeRoot: () => ['entries', 'metadata-in-range'],
    metadataInRange: (from: DayKey, to: DayKey) => ['entries', 'metadata-in-range', from, to],
    imagePreviewsInRangeRoot: () => ['entries', 'image-previews-in-range'],
    imagePreviewsInRange: (from: DayKey, to: DayKey) => ['entries', 'image-previews-in-range', from, to],
  },
  entry: {
    byDate: (day: DayKey) => ['entry', 'by-date', day],
    /**
     * Each saved entry is cached under this key, so that `useDeleteEntry` can find the day of an entry by its id. No
     * query uses this key.
     */
    byId: (id: string) => ['entry', 'by-id', id],
  },
  moments: {
    root: () => ['moment'],
    byId: (id: string) => ['moment', id],
    images: (id: string) => ['moment', 'images', id],
    byEntry: (entryId: string) => ['moment', 'by-entry', entryId],
    datesInRange: (from: DayKey, to: DayKey) => ['moment', 'dates-in-range', from, to],
    monthCounts: () => ['moment', 'month-counts'],
    randomRoot: () => ['random-moment'],
    random: () => ['random-moment', 'with-description'],
  },
  syntheses: {
    root: () => ['syntheses'],
    byPeriod: (period: SynthesisPeriod) => ['syntheses', synthesisPeriodJobKey(period)],
    gallery: (period: SynthesisPeriod, targetId: string) => [
      'syntheses',
      synthesisPeriodJobKey(period),
      'gallery',
      targetId,
    ],
    queueState: () => ['syntheses', 'queue-state'],
  },
  threads: {
    root: () => ['thread'],
    detailRoot: () => ['thread', 'detail'],
    byId: (id: string) => ['thread', 'detail', id],
    list: () => ['thread', 'list'],
    randomRelatedMomentRoot: () => ['thread-random-related-moment'],
    randomRelatedMoment: (threadId: string) => ['thread-random-related-moment', threadId],
    mentionDatesRoot: () => ['thread-mention-dates'],
    timeline: (threadId: string) => ['thread-mention-dates', threadId],
    mentionDates: (threadId: string, from: DayKey, to: DayKey) => ['thread-mention-dates', threadId, from, to],
    /** This key begins with "threads", not "thread", so that changes of threads don't reload the images. */
    attachments: (threadId: string) => ['threads', threadId, 'attachments'],
    relationsByEntryRoot: () => ['thread-moment-relations-by-entry'],
    relationsByEntry: (entryId: string) => ['thread-moment-relations-by-entry', entryId],
  },
  pinned: {
    root: () => ['pinned'],
    list: () => ['pinned', 'list'],
    statusRoot: () => ['pinned', 'status'],
    status: (target: PinTarget) => [
      'pinned',
      'status',
      target.type,
      target.type === 'entry' ? target.entryDate : target.id,
    ],
  },
  reflections: {
    root: () => ['reflections'],
    list: () => ['reflections', 'list'],
    journalRoot: () => ['reflections', 'list', 'journal'],
    journal: (from: DayKey, to: DayKey, timeZone: string) => ['reflections', 'list', 'journal', from, to, timeZone],
    attentionRoot: () => ['reflections', 'attention'],
    attention: (id: string) => ['reflections', 'attention', id],
    byId: (id: string) => ['reflections', 'by-id', id],
    rewind: (id: string) => ['reflection-rewind', id],
    messagesRoot: () => ['reflection-messages'],
    messages: (id: string) => ['reflection-messages', id],
  },
  reflectionPersonas: {
    list: () => ['reflection-personas', 'list'],
  },
  entryReflections: {
    root: () => ['entry-reflections'],
    byEntry: (entryId: string) => ['entry-reflections', 'by-entry', entryId],
  },
}

/**
 * Sorts the texts and removes duplicates. Requests for the same items in another order then share one cached result.
 */
export function sortedUnique(texts: string[]): string[] {
  return [...new Set(texts)].sort()
}
