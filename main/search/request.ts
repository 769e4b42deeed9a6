/** What is asked of every source of the search, and the order in which they all answer. */

import type { DayKey } from '#shared/day-key.ts'
import type { SearchOptions, SearchResult } from '#shared/search.ts'

export type SearchSort = NonNullable<SearchOptions['sort']>

/** Everything that decides about a result's place. A lower rank or score is a better match. */
export interface SearchPosition {
  relevanceRank: number
  relevanceScore: number
  date: string
  kind: SearchResult['kind']
  id: string
}

export interface SearchHit extends SearchPosition {
  /** The message by which a reflection was found, unless its title matched. */
  messageRowId?: number
}

export interface SearchRequest {
  /** Empty to browse by date. */
  term: string
  sort: SearchSort
  fromDate: DayKey | null
  toDate: DayKey | null
  /** Where the page before ended. */
  after: SearchPosition | null
  /** How many hits a source needs to bring. */
  count: number
  /** So many hits are known already. Later ones than the last of them are not needed. */
  known: SearchHit[]
}

/**
 * By how a source matches. Chats by their title stand before threads by a part of their name, since their scores are
 * negative.
 */
export const RANK = { name: 0, moment: 1, message: 2, entry: 3, threadType: 4 } as const

const compare = <Value extends string | number>(a: Value, b: Value) => (a < b ? -1 : a > b ? 1 : 0)

export function compareHits(a: SearchPosition, b: SearchPosition, sort: SearchSort): number {
  const byRelevance =
    sort === 'relevance' && (compare(a.relevanceRank, b.relevanceRank) || compare(a.relevanceScore, b.relevanceScore))
  const byDate = sort === 'oldest' ? compare(a.date, b.date) : compare(b.date, a.date)
  return byRelevance || byDate || compare(a.kind, b.kind) || compare(a.id, b.id)
}

/** The next hits of a source, for one that brings them all and in no order. */
export function nextHits(hits: SearchHit[], { sort, after, count }: SearchRequest): SearchHit[] {
  const following = after ? hits.filter((hit) => compareHits(hit, after, sort) > 0) : hits
  return following.sort((a, b) => compareHits(a, b, sort)).slice(0, count)
}

/** Days and the times of records alike, since a day is the beginning of all its times. */
export function inScope(column: string, { fromDate, toDate }: SearchRequest): string {
  const conditions = []
  if (fromDate) conditions.push(`${column} >= @fromDate`)
  if (toDate) conditions.push(`substr(${column}, 1, 10) <= @toDate`)
  return conditions.join(' and ') || 'true'
}
