import type { MomentRow } from '#db/records/memory.ts'
import { foldForSearch } from '#shared/highlight.ts'
import { stripMomentThreadLinksFromMarkdown } from '#shared/moment-thread-links.ts'
import { getDatabase } from '../db/connection.ts'
import { getMomentsInScope, type MomentsInScope } from '../db-ops/moment-ranking.ts'
import { buildMomentFtsMatchQuery, queryTokens } from '../db-ops/moment-search.ts'
import { compareHits, RANK, type SearchHit, type SearchRequest, selectPageHits } from './request.ts'

/**
 * Finds moments by their text. A common word can match tens of thousands of moments. So only their row ids are sorted,
 * and the moments themselves are read one by one until the page is full.
 */
export function findMatchingMoments(request: SearchRequest): SearchHit[] {
  const { term, sort, after, count } = request
  const isByRelevance = sort === 'relevance'
  const matches = isByRelevance ? matchesByScore(request) : matchesByDate(request)
  const isInVisibleText = createVisibleTextCheck(term)
  const hits: SearchHit[] = []
  for (const { rowId, score } of matches) {
    // Moments with the same score are sorted by date later, so all of them are needed.
    const hasSameScore = isByRelevance && score === hits.at(-1)?.relevanceScore
    if (hits.length >= count && !hasSameScore) break
    const { id, date } = readIdAndDate(rowId)
    const hit: SearchHit = { kind: 'moment', id, date, relevanceRank: RANK.moment, relevanceScore: score }
    const isOnEarlierPage = after !== null && compareHits(hit, after, sort) <= 0
    if (!isOnEarlierPage && isInVisibleText(rowId)) hits.push(hit)
  }
  return selectPageHits(hits, request)
}

interface Match {
  rowId: number
  /** A lower score is a better match. It is 0 if the results are sorted by date. */
  score: number
}

function* matchesByScore({ term, fromDate, toDate, after }: SearchRequest): Generator<Match> {
  const lastShownScore = after?.relevanceRank === RANK.moment ? after.relevanceScore : Number.NEGATIVE_INFINITY
  const isInDateRange = createDateRangeCheck({ fromDate, toDate })
  const matches = getDatabase()
    .prepare<[string | null], [rowId: number, score: number]>(`
      select rowid, bm25(moments_fts, 8.0, 4.0, 1.0) as score from moments_fts where moments_fts match ? order by score`)
    .raw()
    .iterate(buildMomentFtsMatchQuery(term))
  for (const [rowId, score] of matches) {
    if (isInDateRange(rowId) && score >= lastShownScore) yield { rowId, score }
  }
}

function createDateRangeCheck(range: Pick<SearchRequest, 'fromDate' | 'toDate'>): (rowId: number) => boolean {
  let moments: MomentsInScope | undefined // loaded only if there is a match
  return (rowId) => {
    moments ??= getMomentsInScope(range)
    return getPosition(moments, rowId) >= 0
  }
}

const getPosition = ({ positionByRowId }: MomentsInScope, rowId: number) => positionByRowId[rowId] ?? -1

function* matchesByDate({ term, sort, fromDate, toDate, after }: SearchRequest): Generator<Match> {
  const lastShownDay = after?.date.slice(0, 'YYYY-MM-DD'.length)
  const moments =
    sort === 'oldest'
      ? getMomentsInScope({ fromDate: lastShownDay ?? fromDate, toDate }, 'chronological')
      : getMomentsInScope({ fromDate, toDate: lastShownDay ?? toDate }, 'recent')
  const matchingRowIds = getDatabase()
    .prepare<[string | null], number>('select rowid from moments_fts where moments_fts match ?')
    .pluck()
    .all(buildMomentFtsMatchQuery(term))
  for (const rowId of sortByPosition(matchingRowIds, moments)) yield { rowId, score: 0 }
}

/** Returns those of the given row ids that `moments` contains, in the order of `moments`. */
function* sortByPosition(rowIds: number[], moments: MomentsInScope): Generator<number> {
  const positions = rowIds.map((rowId) => getPosition(moments, rowId))
  // Sorting a typed array of numbers is several times as fast as sorting with a comparison function.
  for (const position of Int32Array.from(positions).sort()) {
    if (position >= 0) yield moments.rowIds[position] as number
  }
}

function readIdAndDate(rowId: number) {
  return getDatabase()
    .prepare<[number], Pick<MomentRow, 'id' | 'date'>>('select id, date from moments where rowid = ?')
    .get(rowId) as Pick<MomentRow, 'id' | 'date'>
}

/**
 * Returns a function that checks whether the visible text of a moment contains the search term. The full-text index
 * also contains the link targets, with the ids of threads. These consist of digits and the letters a to f, so words
 * such as "bed" or "12" often match them. Other words need no check.
 */
function createVisibleTextCheck(term: string): (rowId: number) => boolean {
  const tokens = queryTokens(term)
  const canMatchIdsInLinks = tokens.some((token) => /^[0-9a-f]+$/.test(token))
  if (!canMatchIdsInLinks) return () => true
  const wordStart = new RegExp(`(?<![\\p{L}\\p{N}])(?:${tokens.map(foldForSearch).join('|')})`, 'u')
  const readText = getDatabase()
    .prepare<[number], string>("select concat_ws(' ', name, summary, content) from moments where rowid = ?")
    .pluck()
  return (rowId) => {
    const visibleText = stripMomentThreadLinksFromMarkdown(readText.get(rowId) ?? '')
    return wordStart.test(foldForSearch(visibleText))
  }
}
