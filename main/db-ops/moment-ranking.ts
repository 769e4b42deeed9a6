/**
 * Ranks the moments of a search by their words, by their meaning, or by both. A common word is in tens of thousands of
 * moments, so a ranking contains only numbers. Names and summaries are read later, for the moments that are shown.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MomentRow } from '#db/records/memory.ts'
import { getDatabase } from '../db/connection.ts'
import { buildMomentFtsMatchQuery, buildScopeSql, type MomentSearchScope } from './moment-search.ts'
import { calculateSimilarities, estimateSimilarities, loadMomentVectors } from './moment-vectors.ts'

/** The found moments, best match first. Each number is the position of a moment in `rowIds` of the searched moments. */
export type MomentRanking = Int32Array

/**
 * The moments that are searched, ordered by date. If two moments match equally well, the first one here is ranked
 * first.
 */
export interface MomentsInScope {
  rowIds: number[]
  /** The position in `rowIds` for each row id, or -1 if that moment is not searched. */
  placeOf: Int32Array
}

export function getSearchedMoments(
  scope: MomentSearchScope,
  order: 'recent' | 'chronological' = 'recent',
): MomentsInScope {
  const rowIds = getDatabase()
    .prepare<MomentSearchScope, number>(`
      select rowid from moments where ${buildScopeSql(scope)}
      order by date ${order === 'recent' ? 'desc' : 'asc'}, id`)
    .pluck()
    .all(scope)
  const placeOf = new Int32Array(rowIds.reduce((highest, rowId) => Math.max(highest, rowId), 0) + 1).fill(-1)
  for (const [position, rowId] of rowIds.entries()) placeOf[rowId] = position
  return { rowIds, placeOf }
}

/**
 * The number of rows that one query searches. A common word matches nearly all rows, so other events can run between
 * the queries.
 */
const ROWS_PER_QUERY = 10_000

/**
 * Ranks moments by how well their words match the query. Words in the name count most, then those in the summary, then
 * those in the text.
 */
export async function rankMomentsByFts(query: string, { rowIds, placeOf }: MomentsInScope): Promise<MomentRanking> {
  const scores = new Float64Array(rowIds.length).fill(Number.NaN)
  const match = buildMomentFtsMatchQuery(query)
  if (!match) return sortByScore(scores)
  const findRows = getDatabase()
    .prepare<[match: string, first: number, last: number], [rowId: number, score: number]>(`
      select rowid, -bm25(moments_fts, 8.0, 4.0, 1.0) from moments_fts
      where moments_fts match ? and rowid between ? and ?`)
    .raw()
  for (let firstRowId = 0; firstRowId < placeOf.length; firstRowId += ROWS_PER_QUERY) {
    for (const [rowId, score] of findRows.all(match, firstRowId, firstRowId + ROWS_PER_QUERY - 1)) {
      const position = placeOf[rowId] ?? -1
      if (position >= 0) scores[position] = score
    }
    await nextTurn()
  }
  return sortByScore(scores)
}

/** How many of the best matches are compared again with their exact vectors. The vectors in memory are rounded. */
const RERANKED_COUNT = 200

/**
 * Ranks all moments that have a vector by how similar their meaning is to the query, including those with little in
 * common.
 */
export async function rankMomentsByEmbedding(vector: number[], { rowIds }: MomentsInScope): Promise<MomentRanking> {
  await loadMomentVectors()
  await nextTurn()
  const queryVector = Float32Array.from(vector)
  const scores = estimateSimilarities(rowIds, queryVector)
  await nextTurn()
  const ranking = sortByScore(scores)
  const bestPositions = ranking.slice(0, RERANKED_COUNT).sort()
  const exactScores = calculateSimilarities(
    Array.from(bestPositions, (place) => rowIds[place] as number),
    queryVector,
  )
  ranking.set(sortByScore(exactScores).map((index) => bestPositions[index] as number))
  return ranking
}

const SEMANTIC_RRF_WEIGHT = 0.55
const LEXICAL_RRF_WEIGHT = 0.45
const RRF_RANK_CONSTANT = 60

/**
 * Combines two rankings by reciprocal rank fusion: each ranking adds more to a moment's score the higher the moment is
 * in it. Moments that are in only one of the rankings are included.
 */
export function fuseMomentRankings(semantic: MomentRanking, lexical: MomentRanking): MomentRanking {
  const positionCounts = [semantic, lexical].map((ranking) =>
    ranking.reduce((count, position) => Math.max(count, position + 1), 0),
  )
  const scores = new Float64Array(Math.max(...positionCounts))
  const addScores = (ranking: MomentRanking, weight: number) => {
    for (let index = 0; index < ranking.length; index++) {
      const position = ranking[index] as number
      scores[position] = (scores[position] as number) + weight / (RRF_RANK_CONSTANT + index + 1)
    }
  }
  addScores(semantic, SEMANTIC_RRF_WEIGHT)
  addScores(lexical, LEXICAL_RRF_WEIGHT)
  return sortByScore(scores.map((score) => score || Number.NaN))
}

/**
 * `sortByScore` puts a score (31 bits) and a position (20 bits, for a million moments) into one number. JavaScript
 * numbers are exact up to 53 bits.
 */
const MAX_POSITIONS = 2 ** 20
const MAX_SCALED_SCORE = 2 ** 31

/**
 * Returns the positions of the scores, highest score first. Leaves out scores that are NaN. If scores are equal, the
 * lower position comes first. Score and position are combined into one number, because plain numbers are sorted several
 * times as fast as with a comparison function.
 */
function sortByScore(scores: Float64Array): Int32Array {
  let [count, lowest, highest] = [0, Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY]
  for (const score of scores) {
    if (Number.isNaN(score)) continue
    count++
    if (score < lowest) lowest = score
    if (score > highest) highest = score
  }
  const scale = highest > lowest ? MAX_SCALED_SCORE / (highest - lowest) : 0
  const keys = new Float64Array(count)
  for (let position = 0, next = 0; position < scores.length; position++) {
    const score = scores[position] as number
    if (!Number.isNaN(score)) keys[next++] = Math.round((highest - score) * scale) * MAX_POSITIONS + position
  }
  // mapping inside `from` would take five times as long
  return Int32Array.from(keys.sort().map((key) => key % MAX_POSITIONS))
}

export type FoundMoment = Pick<MomentRow, 'id' | 'entry_id' | 'name' | 'summary' | 'date'>

/** Returns the live moments with these row ids, in the same order. */
export function readMoments(rowIds: number[]): FoundMoment[] {
  return getDatabase()
    .prepare<[string], FoundMoment>(`
      select moments.id, entry_id, name, summary, date from json_each(?) as wanted
      join moments on moments.rowid = wanted.value where deleted_at is null order by wanted.key`)
    .all(JSON.stringify(rowIds))
}
