import type { MomentRow } from '#db/records/memory.ts'
import { foldForSearch } from '#shared/highlight.ts'
import { stripMomentThreadLinksFromMarkdown } from '#shared/moment-thread-links.ts'
import { getDatabase } from '../db/connection.ts'
import { getSearchedMoments } from '../db-ops/moment-ranking.ts'
import { buildMomentFtsMatchQuery, queryTokens } from '../db-ops/moment-search.ts'
import { compareHits, nextHits, RANK, type SearchHit, type SearchRequest } from './request.ts'

/** A common word is in tens of thousands of moments. They are put in order by numbers alone, and only the best are read. */
export function findMoments(request: SearchRequest): SearchHit[] {
  const { term, sort, after, count } = request
  const isByRelevance = sort === 'relevance'
  const standsInText = lookOutsideLinks(term)
  const hits: SearchHit[] = []
  for (const [rowId, score] of isByRelevance ? matchesByScore(request) : matchesByDate(request)) {
    const isTie = isByRelevance && score === hits.at(-1)?.relevanceScore
    if (hits.length >= count && !isTie) break
    const { id, date } = readDay(rowId)
    const hit: SearchHit = { kind: 'moment', id, date, relevanceRank: RANK.moment, relevanceScore: score }
    if (!(after && compareHits(hit, after, sort) <= 0) && standsInText(rowId)) hits.push(hit)
  }
  return nextHits(hits, request)
}

type Match = [rowId: number, score: number]

function* matchesByScore({ term, fromDate, toDate, after }: SearchRequest): Generator<Match> {
  const shown = after?.relevanceRank === RANK.moment ? after.relevanceScore : Number.NEGATIVE_INFINITY
  const matches = getDatabase()
    .prepare<[string | null], Match>(`
      select rowid, bm25(moments_fts, 8.0, 4.0, 1.0) as score from moments_fts where moments_fts match ? order by score`)
    .raw()
    .iterate(buildMomentFtsMatchQuery(term))
  let placeOf: Int32Array | undefined // only when there is a match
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
  // Plain numbers are sorted several times as fast as what has to be compared.
  for (const place of Int32Array.from(places).sort()) if (place >= 0) yield [rowIds[place] as number, 0]
}

function readDay(rowId: number) {
  return getDatabase()
    .prepare<[number], Pick<MomentRow, 'id' | 'date'>>('select id, date from moments where rowid = ?')
    .get(rowId) as Pick<MomentRow, 'id' | 'date'>
}

/**
 * The links in a moment's text hold the ids of its threads, and what is made of the letters a to f and of digits, such as
 * "bed" or "12", begins many of these. Such a word has to stand in what a reader sees.
 */
function lookOutsideLinks(term: string): (rowId: number) => boolean {
  const tokens = queryTokens(term)
  if (!tokens.some((token) => /^[0-9a-f]+$/.test(token))) return () => true
  const word = new RegExp(`(?<![\\p{L}\\p{N}])(?:${tokens.map(foldForSearch).join('|')})`, 'u')
  const texts = getDatabase()
    .prepare<[number], string>("select concat_ws(' ', name, summary, content) from moments where rowid = ?")
    .pluck()
  return (rowId) => word.test(foldForSearch(stripMomentThreadLinksFromMarkdown(texts.get(rowId) ?? '')))
}
