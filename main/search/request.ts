/**
 * What the searches for entries, moments, threads and reflections have in common: the request, and the order of
 * results.
 */

import type { DayKey } from '#shared/day-key.ts'
import type { SearchOptions, SearchResult } from '#shared/search.ts'

export type SearchSort = NonNullable<SearchOptions['sort']>

/** The values by which results are sorted. A lower rank or score is a better match. */
export interface SearchPosition {
  relevanceRank: number
  relevanceScore: number
  date: string
  kind: SearchResult['kind']
  id: string
}

export interface SearchHit extends SearchPosition {
  /**
   * The row id of the message that matched. Missing if the title of the reflection matched, and for other kinds of
   * results.
   */
  messageRowId?: number
}

export interface SearchRequest {
  /** Empty if everything should be listed by date. */
  term: string
  sort: SearchSort
  fromDate: DayKey | null
  toDate: DayKey | null
  /** The last result of the previous page. */
  after: SearchPosition | null
  /** How many results are needed at most. */
  count: number
  /**
   * Results that other searches have already found. If these fill the page, a search can leave out results that would
   * come after them.
   */
  known: SearchHit[]
}

/**
 * The rank of a result depends on what has matched. 0 is the best rank.
 *
 * `name` is the rank for names of threads and titles of reflections. Within this rank, a thread whose name is exactly
 * the search term comes first, then the reflections, and then the other threads.
 */
export const RANK = { name: 0, moment: 1, message: 2, entry: 3, threadType: 4 } as const

export function compareHits(a: SearchPosition, b: SearchPosition, sort: SearchSort): number {
  if (sort === 'relevance') {
    const byRelevance =
      compareValues(a.relevanceRank, b.relevanceRank) || compareValues(a.relevanceScore, b.relevanceScore)
    if (byRelevance !== 0) return byRelevance
  }
  const byDate = sort === 'oldest' ? compareValues(a.date, b.date) : compareValues(b.date, a.date)
  return byDate || compareValues(a.kind, b.kind) || compareValues(a.id, b.id)
}

function compareValues<Value extends string | number>(a: Value, b: Value): number {
  if (a < b) return -1
  return a > b ? 1 : 0
}

export function selectPageHits(hits: SearchHit[], { sort, after, count }: SearchRequest): SearchHit[] {
  const notYetShown = after ? hits.filter((hit) => compareHits(hit, after, sort) > 0) : hits
  return notYetShown.sort((a, b) => compareHits(a, b, sort)).slice(0, count)
}

/** Returns an SQL condition for the requested dates. The column can contain days or timestamps. */
export function dateScopeSql(column: string, { fromDate, toDate }: SearchRequest): string {
  const conditions = []
  if (fromDate) conditions.push(`${column} >= @fromDate`)
  // A timestamp such as "2026-05-01T12:00" is greater than its day "2026-05-01". So the time is cut off. Otherwise, the
  // timestamps of the last day would be missing.
  const dayWithoutTime = `substr(${column}, 1, 10)`
  if (toDate) conditions.push(`${dayWithoutTime} <= @toDate`)
  return conditions.join(' and ') || 'true'
}
