import type { MomentRow } from '#db/records/memory.ts'
import { foldForSearch } from '#shared/highlight.ts'
import { stripMomentThreadLinksFromMarkdown } from '#shared/moment-thread-links.ts'
import { getDatabase } from '../db/connection.ts'
import { getMomentsInScope } from '../db-ops/moment-ranking.ts'
import { buildMomentFtsMatchQuery, queryTokens } from '../db-ops/moment-search.ts'
import { compareHits, RANK, type SearchHit, type SearchRequest, selectPageHits } from './request.ts'

/**
 * Finds moments by their text. A common word can match tens of thousands of moments. So they are sorted without reading
 * them, and only read until the page is full.
 */
export function findMatchingMoments(request: SearchRequest): SearchHit[] {
  const { term, sort, after, count } = request
  const isByRelevance = sort === 'relevance'
  const matches = isByRelevance ? matchesByScore(request) : matchesByDate(request)
  const isInVisibleText = createVisibleTextCheck(term)
  const hits: SearchHit[] = []
  for (const [rowId, score] of matches) {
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

type Match = [rowId: number, score: number]

function* matchesByScore({ term, fromDate, toDate, after }: SearchRequest): Generator<Match> {
  const lastShownScore = after?.relevanceRank === RANK.moment ? after.relevanceScore : Number.NEGATIVE_INFINITY
  const matches = getDatabase()
    .prepare<[string | null], Match>(`
      select rowid, bm25(moments_fts, 8.0, 4.0, 1.0) as score from moments_fts where moments_fts match ? order by score`)
    .raw()
    .iterate(buildMomentFtsMatchQuery(term))
  let positionByRowId: Int32Array | undefined // loaded only if there is a match
  for (const match of matches) {
    const [rowId, score] = match
    positionByRowId ??= getMomentsInScope({ fromDate, toDate }).positionByRowId
    const isInDateRange = (positionByRowId[rowId] ?? -1) >= 0
    if (isInDateRange && score >= lastShownScore) yield match
  }
}

function* matchesByDate({ term, sort, fromDate, toDate, after }: SearchRequest): Generator<Match> {
  const lastShownDay = after?.date.slice(0, 'YYYY-MM-DD'.length)
  const moments =
    sort === 'oldest'
      ? getMomentsInScope({ fromDate: lastShownDay ?? fromDate, toDate }, 'chronological')
      : getMomentsInScope({ fromDate, toDate: lastShownDay ?? toDate }, 'recent')
  const positions = getDatabase()
    .prepare<[string | null], number>('select rowid from moments_fts where moments_fts match ?')
    .pluck()
    .all(buildMomentFtsMatchQuery(term))
    .map((rowId) => moments.positionByRowId[rowId] ?? -1)
  // Sorting a typed array of numbers is several times as fast as sorting with a comparison function.
  for (const position of Int32Array.from(positions).sort()) {
    if (position >= 0) yield [moments.rowIds[position] as number, 0]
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
  const canMatchIds = tokens.some((token) => /^[0-9a-f]+$/.test(token))
  if (!canMatchIds) return () => true
  const wordStart = new RegExp(`(?<![\\p{L}\\p{N}])(?:${tokens.map(foldForSearch).join('|')})`, 'u')
  const readText = getDatabase()
    .prepare<[number], string>("select concat_ws(' ', name, summary, content) from moments where rowid = ?")
    .pluck()
  return (rowId) => {
    const visibleText = stripMomentThreadLinksFromMarkdown(readText.get(rowId) ?? '')
    return wordStart.test(foldForSearch(visibleText))
  }
}
