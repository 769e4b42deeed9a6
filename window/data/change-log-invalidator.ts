/** Decides which cached queries are outdated after a change of the journal. */

import { hashKey, type QueryClient, type QueryKey } from '@tanstack/react-query'
import type { ChangeLogRecord } from '#shared/change-log.ts'
import type { EntryMetadata } from '#shared/entries.ts'
import type { ResurfacedMoment } from '#shared/moments.ts'
import { refreshChats } from './chats.ts'
import { isDateInCachedRange } from './entry-caches.ts'
import { queryKeys } from './query-keys.ts'

/**
 * The minimum time between two refreshes of the cached entry lists while the user is typing. Typing hardly changes
 * these lists, and each save already updates them in the cache.
 */
const ENTRY_LIST_REFRESH_INTERVAL_MS = 60_000

const { analysis, entries, entry, graph, moments, pinned, syntheses, threads } = queryKeys

/**
 * The query keys to invalidate after a change, by the table that was changed. A key also stands for all keys that begin
 * with it.
 */
const keysToInvalidateByTable: Record<string, (change: ChangeLogRecord) => QueryKey[]> = {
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
  const getEntryListKeysToInvalidate = createEntryListThrottle(cache)
  return {
    applyChanges(changes: ChangeLogRecord[]): void {
      const outdatedKeys = changes.flatMap((change) => keysToInvalidateByTable[change.table_name]?.(change) ?? [])
      invalidateKeys(cache, [
        ...outdatedKeys,
        ...getEntryListKeysToInvalidate(changes),
        ...getRandomMomentKeysToInvalidate(cache, changes),
      ])
    },
    /**
     * Refreshes the search results. Call this after every write: the search also finds reflections, but the change log
     * doesn't record their changes.
     */
    invalidateSearch(): void {
      invalidateKeys(cache, [queryKeys.search.root()])
    },
    /**
     * Call this after a sync. It refreshes what `applyChanges` can miss: the change log doesn't contain reflections,
     * personas and the user's name, and lists of entries are refreshed only once a minute.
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
 * Returns a function that decides which lists of entries are refreshed after some changes. If an entry was added,
 * finished, reopened or deleted, they are refreshed at once. After other changes, such as new text, they are refreshed
 * at most once in `ENTRY_LIST_REFRESH_INTERVAL_MS`.
 */
function createEntryListThrottle(cache: QueryClient): (changes: ChangeLogRecord[]) => QueryKey[] {
  const listKeys = [entries.metadataInRangeRoot(), entries.imagePreviewsInRangeRoot()]
  let refreshedAt = 0

  return (changes) => {
    if (areEntryListsOutdated(cache, changes)) {
      refreshedAt = Date.now()
      return [...listKeys, analysis.entrySchedulingRoot()]
    }
    const hasEntryChanges = changes.some(
      ({ table_name }) => table_name === 'entries' || table_name === 'entry_analysis',
    )
    const wasJustRefreshed = Date.now() - refreshedAt < ENTRY_LIST_REFRESH_INTERVAL_MS
    if (!hasEntryChanges || wasJustRefreshed) return []
    refreshedAt = Date.now()
    return listKeys
  }
}

/**
 * Returns the query keys of the random moments that must be replaced, because they have changed or no longer belong to
 * their thread. All others stay, because the user may be reading them.
 */
function getRandomMomentKeysToInvalidate(cache: QueryClient, changes: ChangeLogRecord[]): QueryKey[] {
  return [
    ...findKeysOfChangedMoments(cache, moments.randomRoot(), changes, ['moments', 'quotes']),
    ...findKeysOfChangedMoments(cache, threads.randomRelatedMomentRoot(), changes, ['moments', 'quotes', 'relations']),
  ]
}

/**
 * Returns the query keys of the cached moments that are affected by a change in one of the `tables`. All of these keys
 * begin with `root`.
 */
function findKeysOfChangedMoments(
  cache: QueryClient,
  root: QueryKey,
  changes: ChangeLogRecord[],
  tables: string[],
): QueryKey[] {
  const relevantChanges = changes.filter(({ table_name }) => tables.includes(table_name))
  if (relevantChanges.length === 0) return []
  const changedMomentIds = new Set(relevantChanges.map(({ moment_id }) => moment_id))
  const outdatedKeys: QueryKey[] = []
  for (const [queryKey, moment] of cache.getQueriesData<ResurfacedMoment | null>({ queryKey: root })) {
    // If there was no moment yet, this change may have added the first one.
    if (!moment || changedMomentIds.has(moment.id)) outdatedKeys.push(queryKey)
  }
  return outdatedKeys
}

/**
 * Returns whether the cached lists of entries must be read again at once, because an entry was finished, reopened or
 * deleted, or because a list doesn't contain a new entry yet.
 */
function areEntryListsOutdated(cache: QueryClient, changes: ChangeLogRecord[]): boolean {
  const entryChanges = changes.filter(({ table_name }) => table_name === 'entries')
  const hasStatusChange = entryChanges.some(({ action }) => action !== 'upsert')
  if (hasStatusChange) return true

  const cachedLists = cache.getQueriesData<EntryMetadata[]>({ queryKey: entries.metadataInRangeRoot() })
  return cachedLists.some(([listKey, list]) => list && isEntryMissing(listKey, list, entryChanges))
}

/** Returns whether one of the changed entries belongs to the dates of a cached list, but isn't in the list yet. */
function isEntryMissing(listKey: QueryKey, list: EntryMetadata[], entryChanges: ChangeLogRecord[]): boolean {
  const listedIds = new Set(list.map(({ id }) => id))
  const listedDays = new Set(list.map(({ entry_date }) => entry_date))
  return entryChanges.some(({ entry_date: day, entry_id: id }) => {
    const belongsToList = day && id && isDateInCachedRange(listKey, day)
    return belongsToList && !listedIds.has(id) && !listedDays.has(day)
  })
}

/**
 * Refreshes all queries whose key begins with one of the given keys. Queries on the screen are read again at once, the
 * others when they are next shown.
 */
function invalidateKeys(cache: QueryClient, keys: QueryKey[]): void {
  if (keys.length === 0) return
  const outdatedHashes = new Set(keys.map(hashKey))
  const startsWithOutdatedKey = (queryKey: QueryKey) =>
    queryKey.some((_part, index) => {
      const beginning = queryKey.slice(0, index + 1)
      return outdatedHashes.has(hashKey(beginning))
    })
  void cache.invalidateQueries({ predicate: ({ queryKey }) => startsWithOutdatedKey(queryKey) })
}
