import type { MomentRow } from '#db/records/memory.ts'
import { foldForSearch } from '#shared/highlight.ts'
import { stripMomentThreadLinksFromMarkdown } from '#shared/moment-thread-links.ts'
import { getDatabase } from '../db/connection.ts'
import { getSearchedMoments } from '../db-ops/moment-ranking.ts'
import { buildMomentFtsMatchQuery, queryTokens } from '../db-ops/moment-search.ts'
import { compareHits, RANK, type SearchHit, type SearchRequest, takeNextHits } from './request.ts'

/**
 * Finds moments by their text. A common word can match tens of thousands of moments, so they are sorted by row id and
 * score alone, and only the best ones are read.
 */
export function findMoments(request: SearchRequest): SearchHit[] {
  const { term, sort, after, count } = request
  const isByRelevance = sort === 'relevance'
  const isInVisibleText = createVisibleTextCheck(term)
  const hits: SearchHit[] = []
  for (const [rowId, score] of isByRelevance ? matchesByScore(request) : matchesByDate(request)) {
    const isTie = isByRelevance && score === hits.at(-1)?.relevanceScore
    if (hits.length >= count && !isTie) break
    const { id, date } = readIdAndDate(rowId)
    const hit: SearchHit = { kind: 'moment', id, date, relevanceRank: RANK.moment, relevanceScore: score }
    if (!(after && compareHits(hit, after, sort) <= 0) && isInVisibleText(rowId)) hits.push(hit)
  }
  return takeNextHits(hits, request)
}

type Match = [rowId: number, score: number]

function* matchesByScore({ term, fromDate, toDate, after }: SearchRequest): Generator<Match> {
  const shown = after?.relevanceRank === RANK.moment ? after.relevanceScore : Number.NEGATIVE_INFINITY
  const matches = getDatabase()
    .prepare<[string | null], Match>(`
      select rowid, bm25(moments_fts, 8.0, 4.0, 1.0) as score from moments_fts where moments_fts match ? order by score`)
    .raw()
    .iterate(buildMomentFtsMatchQuery(term))
  let placeOf: Int32Array | undefined // loaded only if there is a match
  for (const match of matches) {
    placeOf ??= getSearchedMoments({ fromDate, toDate }).placeOf
    if (match[1] >= shown && (placeOf[match[0]] ?? -1) >= 0) yield match
  }
}

function* matchesByDate({ term, sort, fromDate, toDate, after }: SearchRequest): Generator<Match> {
  const day = after?.date.slice(0, 'YYYY-MM-DD'.length)
  const { placeOf, rowIds } = getSearchedMoments(
    sort === 'oldest' ? { fromDate: day ?? fromDate, toDate } : { fromDate, toDate: day ?? toDate },
    sort === 'oldest' ? 'chronological' : 'recent',
  )
  const places = getDatabase()
    .prepare<[string | null], number>('select rowid from moments_fts where moments_fts match ?')
    .pluck()
    .all(buildMomentFtsMatchQuery(term))
    .map((rowId) => placeOf[rowId] ?? -1)
  // Sorting a typed array of numbers is several times as fast as sorting with a comparison function.
  for (const place of Int32Array.from(places).sort()) if (place >= 0) yield [rowIds[place] as number, 0]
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
  if (!tokens.some((token) => /^[0-9a-f]+$/.test(token))) return () => true
  const word = new RegExp(`(?<![\\p{L}\\p{N}])(?:${tokens.map(foldForSearch).join('|')})`, 'u')
  const texts = getDatabase()
    .prepare<[number], string>("select concat_ws(' ', name, summary, content) from moments where rowid = ?")
    .pluck()
  return (rowId) => word.test(foldForSearch(stripMomentThreadLinksFromMarkdown(texts.get(rowId) ?? '')))
}
