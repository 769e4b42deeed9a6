import { setImmediate as nextTurn } from 'node:timers/promises'
import { createEmbeddings, formatMomentEmbeddingQuery } from '#services/ai/embeddings.ts'
import { isAiBatchBlockingError } from '#services/ai/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { DayKey } from '#shared/day-key.ts'
import {
  type FoundMoment,
  fuseMomentRankings,
  getMomentsByRowIds,
  getMomentsInScope,
  type MomentRanking,
  rankMomentsByEmbedding,
  rankMomentsByFts,
} from '../db-ops/moment-ranking.ts'
import { getMomentSearchScopeCoverage, type MomentSearchScope } from '../db-ops/moment-search.ts'
import { loadMomentVectors } from '../db-ops/moment-vectors.ts'
import type { JournalToolContext } from './run-tool.ts'

const log = createLogger('ChatTools')

export type Retrieval = 'fts' | 'semantic' | 'hybrid'

export interface MomentSearchPage {
  /** The search method that was used. It can differ from the requested method, for example if that method failed. */
  retrieval: Retrieval
  moments: FoundMoment[]
  candidateCount: number
  scopeCount: number
  embeddingSearchableCount: number
  lexicalMatchCount: number
  availableFrom: DayKey | null
  availableTo: DayKey | null
}

/**
 * Starts loading the data for `find_moments`. Call this when a model is given the tool, so that its first search is
 * fast.
 */
export function prepareMomentSearch(): void {
  loadMomentVectors().catch(() => log.debug('Moment vectors are not loaded yet; the first search will try again'))
}

/**
 * Searches for moments by keywords ("fts"), by meaning ("semantic") or by both ("hybrid"). If one of the two methods
 * fails, the results come from the other one, unless `strictRetrieval` is set.
 *
 * Each step of a search blocks the event loop for a while. The pauses between the steps let other events run.
 */
export async function searchMomentsByQuery(
  query: string,
  scope: MomentSearchScope,
  requested: Retrieval,
  { limit, offset }: { limit: number; offset: number },
  context?: JournalToolContext,
): Promise<MomentSearchPage> {
  // Get the query's vector from the AI service before reading the database. If this request came between two reads, the
  // journal could change while the program waits for the response.
  const canUseSemanticSearch = context !== undefined && requested !== 'fts'
  const queryVector = canUseSemanticSearch
    ? await trySearchMethod('semantic', () => embedQuery(query, context), context)
    : null
  // Right after a network response, the first call of `nextTurn` returns without letting other events run. So
  // make one extra call here. The later calls, between the slow steps, then let other events run.
  await nextTurn()
  const { totalCount, availableFrom, availableTo } = getMomentSearchScopeCoverage(scope)
  const moments = getMomentsInScope(scope)
  await nextTurn()
  const semanticRanking = queryVector
    ? await trySearchMethod('semantic', () => rankMomentsByEmbedding(queryVector, moments), context)
    : null
  await nextTurn()
  const ftsRanking =
    requested !== 'semantic' ? await trySearchMethod('fts', () => rankMomentsByFts(query, moments), context) : null
  await nextTurn()

  const { retrieval, ranking } = combineRankings(semanticRanking, ftsRanking)
  const pageRowIds = Array.from(ranking.slice(offset, offset + limit), (place) => moments.rowIds[place] as number)
  return {
    retrieval,
    moments: getMomentsByRowIds(pageRowIds),
    candidateCount: ranking.length,
    scopeCount: totalCount,
    embeddingSearchableCount: semanticRanking?.length ?? 0,
    lexicalMatchCount: ftsRanking?.length ?? 0,
    availableFrom,
    availableTo,
  }
}

/**
 * Runs a search method. If it fails, returns null, so that the other method is used instead. Only errors that must end
 * the whole search are thrown.
 */
async function trySearchMethod<Result>(
  method: Retrieval,
  search: () => Promise<Result>,
  context?: JournalToolContext,
): Promise<Result | null> {
  try {
    return await search()
  } catch (error) {
    const mustFail = context?.signal?.aborted || context?.strictRetrieval || isAiBatchBlockingError(error)
    if (mustFail) throw error
    log.debug('Moment retrieval unavailable; another method will be used if available', { method })
    return null
  }
}

async function embedQuery(query: string, context: JournalToolContext): Promise<number[]> {
  const { accessToken, proxyUrl, signal, timeout } = context
  const [vector] = await createEmbeddings([formatMomentEmbeddingQuery(query)], {
    accessToken,
    proxyUrl,
    signal,
    timeout,
  })
  return vector as number[]
}

/** A ranking is null if its search method has failed or wasn't requested. Throws an error if both are null. */
function combineRankings(
  semanticRanking: MomentRanking | null,
  ftsRanking: MomentRanking | null,
): { retrieval: Retrieval; ranking: MomentRanking } {
  if (semanticRanking && ftsRanking) {
    return { retrieval: 'hybrid', ranking: fuseMomentRankings(semanticRanking, ftsRanking) }
  }
  if (ftsRanking) return { retrieval: 'fts', ranking: ftsRanking }
  if (semanticRanking) return { retrieval: 'semantic', ranking: semanticRanking }
  throw new Error('Moment search is temporarily unavailable')
}
