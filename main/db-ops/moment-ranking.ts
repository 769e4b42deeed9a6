/**
 * Ranks the moments of a search by their words, by their meaning, or by both. A search can find tens of thousands of
 * moments, so a ranking contains only their positions in a list. Names and summaries are read later, and only for the
 * moments that are shown.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MomentRow } from '#db/records/memory.ts'
import { getDatabase } from '../db/connection.ts'
import { buildMomentFtsMatchQuery, buildScopeSql, type MomentSearchScope } from './moment-search.ts'
import { calculateSimilarities, estimateSimilarities, loadMomentVectors } from './moment-vectors.ts'

/** The found moments, best match first. Each number is an index into `rowIds` of `MomentsInScope`. */
export type MomentRanking = Int32Array

/** The moments that are searched, ordered by date. Equally good matches are ranked in this order. */
export interface MomentsInScope {
  rowIds: number[]
  /** Maps each row id to its index in `rowIds`, or to -1 if the moment is not searched. */
  positionByRowId: Int32Array
}

export function getMomentsInScope(
  scope: MomentSearchScope,
  order: 'recent' | 'chronological' = 'recent',
): MomentsInScope {
  const rowIds = getDatabase()
    .prepare<MomentSearchScope, number>(`
      select rowid from moments where ${buildScopeSql(scope)}
      order by date ${order === 'recent' ? 'desc' : 'asc'}, id`)
    .pluck()
    .all(scope)
  return { rowIds, positionByRowId: createPositionLookup(rowIds) }
}

function createPositionLookup(rowIds: number[]): Int32Array {
  const highestRowId = rowIds.reduce((highest, rowId) => Math.max(highest, rowId), 0)
  const positionByRowId = new Int32Array(highestRowId + 1).fill(-1)
  for (const [position, rowId] of rowIds.entries()) positionByRowId[rowId] = position
  return positionByRowId
}

/** The score of a moment that doesn't match. Such moments are not in the ranking. */
const NO_MATCH = Number.NaN

/**
 * How many rows one query searches. A common word is in nearly all rows, and finding all of them at once would block
 * the process. So a search is split into several queries, and other events can run between them.
 */
const ROWS_PER_QUERY = 10_000

/**
 * Ranks moments by how well their words match the query. Words in the name count most, then those in the summary, then
 * those in the text.
 */
export async function rankMomentsByFts(
  query: string,
  { rowIds, positionByRowId }: MomentsInScope,
): Promise<MomentRanking> {
  const match = buildMomentFtsMatchQuery(query)
  if (!match) return new Int32Array()
  const findMatches = getDatabase()
    .prepare<[match: string, first: number, last: number], [rowId: number, score: number]>(`
      select rowid, -bm25(moments_fts, 8.0, 4.0, 1.0) from moments_fts
      where moments_fts match ? and rowid between ? and ?`)
    .raw()
  const scores = new Float64Array(rowIds.length).fill(NO_MATCH)
  for (let firstRowId = 0; firstRowId < positionByRowId.length; firstRowId += ROWS_PER_QUERY) {
    const matches = findMatches.all(match, firstRowId, firstRowId + ROWS_PER_QUERY - 1)
    for (const [rowId, score] of matches) {
      const position = positionByRowId[rowId] ?? -1
      const isInScope = position >= 0
      if (isInScope) scores[position] = score
    }
    await nextTurn()
  }
  return rankPositionsByScore(scores)
}

/** How many of the best matches are compared again with their exact vectors. The vectors in memory are rounded. */
const RERANKED_COUNT = 200

/**
 * Ranks moments by how similar their meaning is to the query. The result contains all moments that have a vector, even
 * those that are hardly similar.
 */
export async function rankMomentsByEmbedding(vector: number[], { rowIds }: MomentsInScope): Promise<MomentRanking> {
  await loadMomentVectors()
  await nextTurn()
  const queryVector = Float32Array.from(vector)
  const scores = estimateSimilarities(rowIds, queryVector)
  await nextTurn()
  const ranking = rankPositionsByScore(scores)
  rerankBestMatches(ranking, rowIds, queryVector)
  return ranking
}

/** Sorts the best matches of a ranking again, by their exact similarity to the query. */
function rerankBestMatches(ranking: MomentRanking, rowIds: number[], queryVector: Float32Array): void {
  // First sort the best matches by their position in `rowIds`, which is ordered by date. Matches that are equally
  // similar to the query then stay in this order.
  const bestPositions = ranking.slice(0, RERANKED_COUNT).sort()
  const bestRowIds = Array.from(bestPositions, (position) => rowIds[position] as number)
  const exactSimilarities = calculateSimilarities(bestRowIds, queryVector)
  const indexesInNewOrder = rankPositionsByScore(exactSimilarities)
  const positionsInNewOrder = indexesInNewOrder.map((index) => bestPositions[index] as number)
  ranking.set(positionsInNewOrder)
}

const SEMANTIC_RRF_WEIGHT = 0.55
const LEXICAL_RRF_WEIGHT = 0.45
const RRF_RANK_CONSTANT = 60

/**
 * Combines two rankings by reciprocal rank fusion: each ranking gives points to its moments, and the best moments get
 * the most points. Moments that are in only one of the rankings are included.
 */
export function fuseMomentRankings(semantic: MomentRanking, lexical: MomentRanking): MomentRanking {
  const highestPosition = Math.max(findHighestPosition(semantic), findHighestPosition(lexical))
  const scores = new Float64Array(highestPosition + 1)
  addRankScores(scores, semantic, SEMANTIC_RRF_WEIGHT)
  addRankScores(scores, lexical, LEXICAL_RRF_WEIGHT)
  // A score of 0 means that the moment is in neither ranking.
  const scoresOfRankedMoments = scores.map((score) => (score > 0 ? score : NO_MATCH))
  return rankPositionsByScore(scoresOfRankedMoments)
}

function findHighestPosition(ranking: MomentRanking): number {
  return ranking.reduce((highest, position) => Math.max(highest, position), -1)
}

function addRankScores(scores: Float64Array, ranking: MomentRanking, weight: number): void {
  for (let index = 0; index < ranking.length; index++) {
    const position = ranking[index] as number
    const rank = index + 1
    scores[position] = (scores[position] as number) + weight / (RRF_RANK_CONSTANT + rank)
  }
}

/**
 * To sort quickly, a score (31 bits) and a position (20 bits, for a million moments) are put into one number. Numbers
 * in JavaScript are exact up to 53 bits.
 */
const MAX_POSITIONS = 2 ** 20
const MAX_SCALED_SCORE = 2 ** 31

/**
 * Returns the positions of the scores, highest score first, without those that are `NO_MATCH`. If scores are equal, the
 * lower position comes first. Sorting plain numbers is several times as fast as sorting with a comparison function, so
 * each score and its position are combined into one number.
 */
function rankPositionsByScore(scores: Float64Array): Int32Array {
  const sortedKeys = createSortKeys(scores).sort()
  // Get the positions before calling `from`. With a callback, `from` takes five times as long.
  const positions = sortedKeys.map(getPositionFromSortKey)
  return Int32Array.from(positions)
}

/**
 * Returns a sort key for each moment that matches the search. The higher the score of the moment, the lower its key.
 */
function createSortKeys(scores: Float64Array): Float64Array {
  const { count, lowest, highest } = getScoreRange(scores)
  const scale = highest > lowest ? MAX_SCALED_SCORE / (highest - lowest) : 0
  const sortKeys = new Float64Array(count)
  let keyCount = 0
  for (let position = 0; position < scores.length; position++) {
    const score = scores[position] as number
    if (Number.isNaN(score)) continue
    const distanceFromBest = Math.round((highest - score) * scale)
    sortKeys[keyCount++] = distanceFromBest * MAX_POSITIONS + position
  }
  return sortKeys
}

const getPositionFromSortKey = (sortKey: number) => sortKey % MAX_POSITIONS

function getScoreRange(scores: Float64Array): { count: number; lowest: number; highest: number } {
  let count = 0
  let lowest = Number.POSITIVE_INFINITY
  let highest = Number.NEGATIVE_INFINITY
  for (const score of scores) {
    if (Number.isNaN(score)) continue
    count++
    if (score < lowest) lowest = score
    if (score > highest) highest = score
  }
  return { count, lowest, highest }
}

export type FoundMoment = Pick<MomentRow, 'id' | 'entry_id' | 'name' | 'summary' | 'date'>

/** Returns the live moments with these row ids, in the same order. */
export function getMomentsByRowIds(rowIds: number[]): FoundMoment[] {
  return getDatabase()
    .prepare<[string], FoundMoment>(`
      select moments.id, entry_id, name, summary, date from json_each(?) as wanted
      join moments on moments.rowid = wanted.value where deleted_at is null order by wanted.key`)
    .all(JSON.stringify(rowIds))
}
