/** Decides which cached queries are outdated after a change of the journal. */

import { hashKey, type QueryClient, type QueryKey } from '@tanstack/react-query'
import type { ChangeLogRecord } from '#shared/change-log.ts'
import type { EntryMetadata } from '#shared/entries.ts'
import type { ResurfacedMoment } from '#shared/moments.ts'
import { refreshChats } from './chats.ts'
import { isDateInCachedRange } from './entry-caches.ts'
import { queryKeys } from './query-keys.ts'

/**
 * Milliseconds between refreshes of the lists of days while the user is typing. Typing hardly changes these lists, and
 * each save updates them in the cache.
 */
const RANGE_REFRESH_INTERVAL_MS = 60_000

const { analysis, entries, entry, graph, moments, pinned, syntheses, threads } = queryKeys

/**
 * The query keys to invalidate after a change, by the table that was changed. A key also stands for all keys that begin
 * with it.
 */
const getKeysToInvalidate: Record<string, (change: ChangeLogRecord) => QueryKey[]> = {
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
    ...keysShowingMoments,
    pinned.list(),
    ...(entry_id ? [threads.relationsByEntry(entry_id)] : []),
  ],
  quotes: () => keysShowingMoments,
  threads: () => [
    threads.root(),
    threads.relationsByEntryRoot(),
    graph.data(),
    pinned.list(), // the list of pins shows the names of threads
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

const keysShowingMoments = [
  moments.root(),
  graph.data(),
  threads.mentionDatesRoot(),
  threads.detailRoot(),
  threads.list(),
]

export function createChangeLogInvalidator(cache: QueryClient) {
  let rangesRefreshedAt = 0

  function findOutdatedRanges(changes: ChangeLogRecord[]): QueryKey[] {
    const ranges = [entries.metadataInRangeRoot(), entries.imagePreviewsInRangeRoot()]
    if (addsOrRemovesDays(cache, changes)) {
      rangesRefreshedAt = Date.now()
      return [...ranges, analysis.entrySchedulingRoot()]
    }
    const hasEntryChanges = changes.some(
      ({ table_name }) => table_name === 'entries' || table_name === 'entry_analysis',
    )
    if (!hasEntryChanges || Date.now() - rangesRefreshedAt < RANGE_REFRESH_INTERVAL_MS) return []
    rangesRefreshedAt = Date.now()
    return ranges
  }

  return {
    applyChanges(changes: ChangeLogRecord[]): void {
      const outdatedKeys = changes.flatMap((change) => getKeysToInvalidate[change.table_name]?.(change) ?? [])
      invalidateKeys(cache, [
        ...outdatedKeys,
        ...findOutdatedRanges(changes),
        ...findChangedRandomMoments(cache, changes),
      ])
    },
    /** Call this after every write, because changes of reflections aren't recorded in the change log. */
    invalidateSearch(): void {
      invalidateKeys(cache, [queryKeys.search.root()])
    },
    /**
     * Refreshes what `applyChanges` can miss after a sync: reflections, personas and the user's name aren't in the change log, and lists
     * of days are refreshed only once a minute.
     */
    invalidateSynced(): void {
      void refreshChats(cache)
      invalidateKeys(cache, [
        queryKeys.reflections.messagesRoot(),
        queryKeys.reflectionPersonas.list(),
        entries.metadataInRangeRoot(),
        entries.imagePreviewsInRangeRoot(),
        queryKeys.settings(), // a change of the user's name isn't in the change log
      ])
    },
    invalidateAnalysisScheduling(): void {
      invalidateKeys(cache, [analysis.entrySchedulingRoot(), analysis.activityStatus()])
    },
  }
}

/**
 * Returns the query keys of the random moments that must be replaced: those that have changed themselves, or that no
 * longer belong to their thread. All others stay, because the user may be reading them.
 */
function findChangedRandomMoments(cache: QueryClient, changes: ChangeLogRecord[]): QueryKey[] {
  const findChangedUnder = (root: QueryKey, tables: string[]) => {
    const changed = new Set(
      changes.flatMap(({ table_name, moment_id }) => (tables.includes(table_name) ? moment_id : [])),
    )
    const randomMoments = cache.getQueriesData<ResurfacedMoment | null>({ queryKey: root })
    return randomMoments
      .filter(([, moment]) => (moment ? changed.has(moment.id) : changed.size > 0))
      .map(([key]) => key)
  }
  return [
    ...findChangedUnder(moments.randomRoot(), ['moments', 'quotes']),
    ...findChangedUnder(threads.randomRelatedMomentRoot(), ['moments', 'quotes', 'relations']),
  ]
}

/** Returns whether the changes add a day to a cached list of days, or remove one. */
function addsOrRemovesDays(cache: QueryClient, changes: ChangeLogRecord[]): boolean {
  const entryChanges = changes.filter(({ table_name }) => table_name === 'entries')
  if (entryChanges.some(({ action }) => action !== 'upsert')) return true

  const writtenDays = new Map(entryChanges.map(({ entry_date, entry_id }) => [entry_date, entry_id]))
  return cache.getQueriesData<EntryMetadata[]>({ queryKey: entries.metadataInRangeRoot() }).some(([range, days]) => {
    if (!days) return false
    const listed = new Set(days.flatMap(({ id, entry_date }) => [id, entry_date]))
    return [...writtenDays].some(
      ([day, id]) => day && id && isDateInCachedRange(range, day) && !listed.has(id) && !listed.has(day),
    )
  })
}

/**
 * Refreshes all queries whose key begins with one of the given keys. Queries on the screen are read again at once, the
 * others when they are next shown.
 */
function invalidateKeys(cache: QueryClient, keys: QueryKey[]): void {
  if (keys.length === 0) return
  const outdated = new Set(keys.map(hashKey))
  void cache.invalidateQueries({
    predicate: ({ queryKey }) => queryKey.some((_, last) => outdated.has(hashKey(queryKey.slice(0, last + 1)))),
  })
}
