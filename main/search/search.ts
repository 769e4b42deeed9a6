/**
 * Searches entries, moments, threads and reflections, and returns the results in one list, page by page. The search
 * runs again for each page, so results can move if the journal changes in the meantime.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { cutText } from '#shared/cut-text.ts'
import type { SearchOptions, SearchPage } from '#shared/search.ts'
import { getActiveUserId } from '../db/connection.ts'
import { queryTokens } from '../db-ops/moment-search.ts'
import { decodeSearchCursor, encodeSearchCursor } from './cursor.ts'
import { findMatchingEntries } from './entries.ts'
import { findMatchingMoments } from './moments.ts'
import { listByDate } from './recent.ts'
import { findReflectionsByMessage, findReflectionsByTitle } from './reflections.ts'
import { RANK, type SearchHit, type SearchRequest, type SearchSort, selectPageHits } from './request.ts'
import { readResult } from './results.ts'
import { findThreadsByName, findThreadsByType } from './threads.ts'

const DEFAULT_PAGE_SIZE = 20
const MAX_PAGE_SIZE = 100

/** Longer search terms, such as pasted text, are cut off. */
const MAX_TERM_LENGTH = 200

const KINDS: Record<string, SearchHit['kind'][]> = {
  entries: ['entry'],
  moments: ['moment'],
  threads: ['thread'],
  reflections: ['reflection'],
}
const ALL_KINDS = Object.values(KINDS).flat()

export const EMPTY_SEARCH_PAGE: SearchPage = { results: [], nextCursor: null }

export async function searchJournal(options: SearchOptions): Promise<SearchPage> {
  const term = cutText(options.term.trim(), MAX_TERM_LENGTH).trim()
  if (term && (term.length < 2 || queryTokens(term).length === 0)) return EMPTY_SEARCH_PAGE
  const sort = resolveSort(options.sort ?? 'relevance', term)
  const pageSize = resolvePageSize(options.limit ?? DEFAULT_PAGE_SIZE)
  const request: SearchRequest = {
    term,
    sort,
    fromDate: options.fromDate || null,
    toDate: options.toDate || null,
    after: decodeSearchCursor(options.cursor, sort),
    count: pageSize + 1, // one more, to find out whether there is a next page
    known: [],
  }
  const hits = await findHits(request, KINDS[options.type ?? ''] ?? ALL_KINDS)
  if (!getActiveUserId()) return EMPTY_SEARCH_PAGE // the journal was locked during the search

  const page = hits.slice(0, pageSize)
  const lastHit = page.at(-1)
  const hasNextPage = hits.length > pageSize
  return {
    results: page.map((hit) => readResult(hit, request)).filter((result) => result !== null),
    nextCursor: lastHit && hasNextPage ? encodeSearchCursor(lastHit, sort) : null,
  }
}

/** Without a search term, results can only be sorted by date. */
function resolveSort(requested: string, term: string): SearchSort {
  if (requested === 'relevance' && term) return 'relevance'
  return requested === 'oldest' ? 'oldest' : 'newest'
}

function resolvePageSize(requested: number): number {
  const size = Math.trunc(Number(requested)) || 1 // the window can send anything
  return Math.min(Math.max(size, 1), MAX_PAGE_SIZE)
}

type FindHits = (request: SearchRequest) => SearchHit[] | Promise<SearchHit[]>

/** Sorted by rank, best matches first. */
const SOURCES: { kind: SearchHit['kind']; rank: number; find: FindHits }[] = [
  { kind: 'thread', rank: RANK.name, find: findThreadsByName },
  { kind: 'reflection', rank: RANK.name, find: findReflectionsByTitle },
  { kind: 'moment', rank: RANK.moment, find: findMatchingMoments },
  { kind: 'reflection', rank: RANK.message, find: findReflectionsByMessage },
  { kind: 'entry', rank: RANK.entry, find: findMatchingEntries },
  { kind: 'thread', rank: RANK.threadType, find: findThreadsByType },
]

async function findHits(request: SearchRequest, kinds: SearchHit['kind'][]): Promise<SearchHit[]> {
  if (!request.term) {
    const recent = kinds.flatMap((kind) => listByDate(kind, request))
    return selectPageHits(recent, request)
  }
  const hits: SearchHit[] = []
  for (const { kind, rank, find } of SOURCES) {
    if (!kinds.includes(kind) || !canBeOnPage(rank, hits, request)) continue
    hits.push(...(await find({ ...request, known: hits })))
    await nextTurn()
  }
  return selectPageHits(hits, request)
}

/**
 * Returns whether results with this rank could still be on the requested page. `hits` are the results that were found
 * so far.
 */
function canBeOnPage(relevanceRank: number, hits: SearchHit[], request: SearchRequest): boolean {
  const { sort, after, count } = request
  if (sort !== 'relevance') return true
  const wereOnEarlierPages = after !== null && relevanceRank < after.relevanceRank
  if (wereOnEarlierPages) return false
  const betterHits = selectPageHits(hits, request).filter((hit) => hit.relevanceRank < relevanceRank)
  const isPageFull = betterHits.length >= count
  return !isPageFull
}
