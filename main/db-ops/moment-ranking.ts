/**
 * Puts the moments of a scope in order: by their words, by their meaning, or by both. A common word is in tens of thousands
 * of them, so a ranking holds only numbers, and names are read for the page that is shown.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MomentRow } from '#db/records/memory.ts'
import { getDatabase } from '../db/connection.ts'
import { buildMomentFtsMatchQuery, buildScopeSql, type MomentSearchScope } from './moment-search.ts'
import { loadMomentVectors, scoreMoments, scoreMomentsExactly } from './moment-vectors.ts'

/** Moments by their place in the scope, best first. */
export type MomentRanking = Int32Array

/** In the order of their days. Where two moments match equally well, the one that stands first here comes first. */
export interface SearchedMoments {
  rowIds: number[]
  /** By row id; -1 outside of the scope. */
  placeOf: Int32Array
}

export function getSearchedMoments(
  scope: MomentSearchScope,
  order: 'recent' | 'chronological' = 'recent',
): SearchedMoments {
  const rowIds = getDatabase()
    .prepare<MomentSearchScope, number>(`
      select rowid from moments where ${buildScopeSql(scope)}
      order by date ${order === 'recent' ? 'desc' : 'asc'}, id`)
    .pluck()
    .all(scope)
  const placeOf = new Int32Array(rowIds.reduce((most, rowId) => Math.max(most, rowId), 0) + 1).fill(-1)
  for (const [place, rowId] of rowIds.entries()) placeOf[rowId] = place
  return { rowIds, placeOf }
}

/** A common word is in nearly every row. So many of them are matched in one turn of the event loop. */
const ROWS_AT_ONCE = 10_000

/** A word in the name weighs more than one in the summary, and that more than one in the text. */
export async function rankMomentsByFts(query: string, { rowIds, placeOf }: SearchedMoments): Promise<MomentRanking> {
  const scores = new Float64Array(rowIds.length).fill(Number.NaN)
  const match = buildMomentFtsMatchQuery(query)
  if (!match) return sortByScore(scores)
  const findRows = getDatabase()
    .prepare<[match: string, first: number, last: number], [rowId: number, score: number]>(`
      select rowid, -bm25(moments_fts, 8.0, 4.0, 1.0) from moments_fts
      where moments_fts match ? and rowid between ? and ?`)
    .raw()
  for (let first = 0; first < placeOf.length; first += ROWS_AT_ONCE) {
    for (const [rowId, score] of findRows.all(match, first, first + ROWS_AT_ONCE - 1)) {
      const place = placeOf[rowId] ?? -1
      if (place >= 0) scores[place] = score
    }
    await nextTurn()
  }
  return sortByScore(scores)
}

/** The vectors in memory are a little coarse; so many of the best are compared exactly. */
const EXACT_PLACES = 200

/** Every moment that has a vector, however little it has to do with the query. Takes several turns of the event loop. */
export async function rankMomentsByEmbedding(vector: number[], { rowIds }: SearchedMoments): Promise<MomentRanking> {
  await loadMomentVectors()
  await nextTurn()
  const query = Float32Array.from(vector)
  const scores = scoreMoments(rowIds, query)
  await nextTurn()
  const ranking = sortByScore(scores)
  const best = ranking.slice(0, EXACT_PLACES).sort()
  const exact = scoreMomentsExactly(
    Array.from(best, (place) => rowIds[place] as number),
    query,
  )
  ranking.set(sortByScore(exact).map((index) => best[index] as number))
  return ranking
}

const SEMANTIC_RRF_WEIGHT = 0.55
const LEXICAL_RRF_WEIGHT = 0.45
const RRF_RANK_CONSTANT = 60

/** Every moment of both rankings. One that stands high in either is high here, and higher if it does in both. */
export function fuseMomentRankings(semantic: MomentRanking, lexical: MomentRanking): MomentRanking {
  const places = [semantic, lexical].map((ranking) => ranking.reduce((most, place) => Math.max(most, place + 1), 0))
  const scores = new Float64Array(Math.max(...places))
  const add = (ranking: MomentRanking, weight: number) => {
    for (let index = 0; index < ranking.length; index++) {
      const place = ranking[index] as number
      scores[place] = (scores[place] as number) + weight / (RRF_RANK_CONSTANT + index + 1)
    }
  }
  add(semantic, SEMANTIC_RRF_WEIGHT)
  add(lexical, LEXICAL_RRF_WEIGHT)
  return sortByScore(scores.map((score) => score || Number.NaN))
}

/** Room for a million moments beside a score of 31 bits, in the 53 that a number holds exactly. */
const PLACES = 2 ** 20
const SCORE_STEPS = 2 ** 31

/**
 * The places that have a score (others hold NaN), highest first, and of equal ones the earlier. Score and place go into one
 * number, since plain numbers are sorted several times as fast as anything that has to be compared.
 */
function sortByScore(scores: Float64Array): Int32Array {
  let [count, lowest, highest] = [0, Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY]
  for (const score of scores) {
    if (Number.isNaN(score)) continue
    count++
    if (score < lowest) lowest = score
    if (score > highest) highest = score
  }
  const scale = highest > lowest ? SCORE_STEPS / (highest - lowest) : 0
  const keys = new Float64Array(count)
  for (let place = 0, next = 0; place < scores.length; place++) {
    const score = scores[place] as number
    if (!Number.isNaN(score)) keys[next++] = Math.round((highest - score) * scale) * PLACES + place
  }
  return Int32Array.from(keys.sort().map((key) => key % PLACES)) // `from` itself would take five times as long to map them
}

export type FoundMoment = Pick<MomentRow, 'id' | 'entry_id' | 'name' | 'summary' | 'date'>

/** In this order. */
export function readMoments(rowIds: number[]): FoundMoment[] {
  return getDatabase()
    .prepare<[string], FoundMoment>(`
      select moments.id, entry_id, name, summary, date from json_each(?) as wanted
      join moments on moments.rowid = wanted.value where deleted_at is null order by wanted.key`)
    .all(JSON.stringify(rowIds))
}
