/** Knows where the window shows what of the journal, and so what a change there makes outdated. */

import { hashKey, type QueryClient, type QueryKey } from '@tanstack/react-query'
import type { ChangeLogRecord } from '#shared/change-log.ts'
import type { EntryMetadata } from '#shared/entries.ts'
import type { ResurfacedMoment } from '#shared/moments.ts'
import { refreshChats } from './chats.ts'
import { isDateInCachedRange } from './entry-caches.ts'
import { queryKeys } from './query-keys.ts'

/** Someone who writes on without a pause changes little in lists of days, and the window patches these itself. */
const RANGE_REFRESH_INTERVAL = 60_000

const { analysis, entries, entry, graph, moments, pinned, syntheses, threads } = queryKeys

/** By table. A key covers all keys that begin with it. */
const outdatedBy: Record<string, (change: ChangeLogRecord) => QueryKey[]> = {
  entries: ({ entry_id, entry_date }) => [
    ...(entry_id ? [entry.byId(entry_id)] : []),
    ...(entry_date ? [entry.byDate(entry_date), analysis.entryScheduling(entry_date)] : []),
  ],
  entry_analysis: ({ entry_id }) => [
    ...(entry_id ? [entry.byId(entry_id)] : []),
    analysis.activityStatus(),
    analysis.entryStatusesRoot(),
    analysis.entrySchedulingRoot(),
    syntheses.root(),
  ],
  moments: ({ entry_id }) => [
    ...outdatedByMoments,
    pinned.list(),
    ...(entry_id ? [threads.relationsByEntry(entry_id)] : []),
  ],
  quotes: () => outdatedByMoments,
  threads: () => [
    threads.root(),
    threads.relationsByEntryRoot(),
    graph.data(),
    pinned.list(), // which shows their names
  ],
  relations: ({ thread_id }) => [
    threads.relationsByEntryRoot(),
    threads.mentionDatesRoot(),
    threads.list(),
    graph.data(),
    moments.root(),
    ...(thread_id ? [threads.byId(thread_id)] : []),
  ],
  settings: () => [queryKeys.settings()],
  pinned_items: () => [pinned.root()],
  syntheses: () => [syntheses.root()],
  monthly_syntheses: () => [syntheses.root()],
}

const outdatedByMoments = [
  moments.root(),
  graph.data(),
  threads.mentionDatesRoot(),
  threads.detailRoot(),
  threads.list(),
]

export function createChangeLogInvalidator(cache: QueryClient) {
  let rangesRefreshedAt = 0

  function outdatedRanges(changes: ChangeLogRecord[]): QueryKey[] {
    const ranges = [entries.metadataInRangeRoot(), entries.imagePreviewsInRangeRoot()]
    if (addsOrRemovesDays(cache, changes)) {
      rangesRefreshedAt = Date.now()
      return [...ranges, analysis.entrySchedulingRoot()]
    }
    const touchesDays = changes.some(({ table_name }) => table_name === 'entries' || table_name === 'entry_analysis')
    if (!touchesDays || Date.now() - rangesRefreshedAt < RANGE_REFRESH_INTERVAL) return []
    rangesRefreshedAt = Date.now()
    return ranges
  }

  return {
    applyChanges(changes: ChangeLogRecord[]): void {
      const outdated = changes.flatMap((change) => outdatedBy[change.table_name]?.(change) ?? [])
      invalidateUnder(cache, [...outdated, ...outdatedRanges(changes), ...outdatedMemories(cache, changes)])
    },
    /** With every write, since those to reflections leave no record of what they changed. */
    invalidateSearch(): void {
      invalidateUnder(cache, [queryKeys.search.root()])
    },
    /** What another device has changed may leave no record, or come while lists of days are not read again. */
    invalidateSynced(): void {
      void refreshChats(cache)
      invalidateUnder(cache, [
        queryKeys.reflections.messagesRoot(),
        queryKeys.reflectionPersonas.list(),
        entries.metadataInRangeRoot(),
        entries.imagePreviewsInRangeRoot(),
        queryKeys.settings(), // the name in the greeting leaves no record
      ])
    },
    invalidateAnalysisScheduling(): void {
      invalidateUnder(cache, [analysis.entrySchedulingRoot(), analysis.activityStatus()])
    },
  }
}

/**
 * Somebody may be reading a moment that was brought back, and another would come in its place. So it stays until it changes
 * itself, or leaves the thread that it stands for.
 */
function outdatedMemories(cache: QueryClient, changes: ChangeLogRecord[]): QueryKey[] {
  const outdatedUnder = (root: QueryKey, tables: string[]) => {
    const changed = new Set(
      changes.flatMap(({ table_name, moment_id }) => (tables.includes(table_name) ? moment_id : [])),
    )
    const memories = cache.getQueriesData<ResurfacedMoment | null>({ queryKey: root })
    return memories.filter(([, memory]) => (memory ? changed.has(memory.id) : changed.size > 0)).map(([key]) => key)
  }
  return [
    ...outdatedUnder(moments.randomRoot(), ['moments', 'quotes']),
    ...outdatedUnder(threads.randomRelatedMomentRoot(), ['moments', 'quotes', 'relations']),
  ]
}

/** Also true when a list on the screen lacks a day that was written. */
function addsOrRemovesDays(cache: QueryClient, changes: ChangeLogRecord[]): boolean {
  const ofDays = changes.filter(({ table_name }) => table_name === 'entries')
  if (ofDays.some(({ action }) => action !== 'upsert')) return true

  const written = new Map(ofDays.map(({ entry_date, entry_id }) => [entry_date, entry_id]))
  return cache.getQueriesData<EntryMetadata[]>({ queryKey: entries.metadataInRangeRoot() }).some(([range, days]) => {
    if (!days) return false
    const listed = new Set(days.flatMap(({ id, entry_date }) => [id, entry_date]))
    return [...written].some(
      ([day, id]) => day && id && isDateInCachedRange(range, day) && !listed.has(id) && !listed.has(day),
    )
  })
}

/** Reads again what a screen shows, each once, however many keys name it; the rest when a screen next asks for it. */
function invalidateUnder(cache: QueryClient, keys: QueryKey[]): void {
  if (keys.length === 0) return
  const outdated = new Set(keys.map(hashKey))
  void cache.invalidateQueries({
    predicate: ({ queryKey }) => queryKey.some((_, last) => outdated.has(hashKey(queryKey.slice(0, last + 1)))),
  })
}
