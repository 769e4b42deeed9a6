import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import { createEmbeddings, formatMomentEmbeddingQuery } from '#services/ai/embeddings.ts'
import { isAiBatchBlockingError } from '#services/ai/errors.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { DayKey } from '#shared/day-key.ts'
import {
  type FoundMoment,
  fuseMomentRankings,
  getSearchedMoments,
  rankMomentsByEmbedding,
  rankMomentsByFts,
  readMoments,
} from '../db-ops/moment-ranking.ts'
import { getMomentSearchScopeCoverage, type MomentSearchScope } from '../db-ops/moment-search.ts'
import { loadMomentVectors } from '../db-ops/moment-vectors.ts'
import type { JournalToolContext } from './run-tool.ts'

const log = createLogger('ChatTools')

export type Retrieval = 'fts' | 'semantic' | 'hybrid'

export interface MomentSearchPage {
  /** The search method that was used. It can differ from the requested one if that failed. */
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
 * The steps of a search can each block the event loop for as long as is acceptable, so there is a pause between them.
 */
export async function searchMomentsByQuery(
  query: string,
  scope: MomentSearchScope,
  requested: Retrieval,
  { limit, offset }: { limit: number; offset: number },
  context?: JournalToolContext,
): Promise<MomentSearchPage> {
  const tryMethod = async <Result>(method: Retrieval, run: () => Result | Promise<Result>): Promise<Result | null> => {
    if (requested !== method && requested !== 'hybrid') return null
    try {
      return await run()
    } catch (error) {
      if (context?.signal?.aborted || context?.strictRetrieval || isAiBatchBlockingError(error)) throw error
      log.debug('Moment retrieval unavailable; another method will be used if available', { method })
      return null
    }
  }

  // Ask the AI service before reading the database. Otherwise the journal could change between the steps below.
  const vector = context && (await tryMethod('semantic', () => embedQuery(query, context)))
  // The first pause after a network response ends before other events are handled. The later pauses let them run.
  await yieldToEventLoop()
  const { totalCount: scopeCount, ...available } = getMomentSearchScopeCoverage(scope)
  const moments = getSearchedMoments(scope)
  await yieldToEventLoop()
  const semantic = vector && (await tryMethod('semantic', () => rankMomentsByEmbedding(vector, moments)))
  await yieldToEventLoop()
  const lexical = await tryMethod('fts', () => rankMomentsByFts(query, moments))
  await yieldToEventLoop()
  const ranking = lexical && semantic ? fuseMomentRankings(semantic, lexical) : (lexical ?? semantic)
  if (!ranking) throw new Error('Moment search is temporarily unavailable')

  const page = Array.from(ranking.slice(offset, offset + limit), (place) => moments.rowIds[place] as number)
  return {
    retrieval: lexical && semantic ? 'hybrid' : lexical ? 'fts' : 'semantic',
    moments: readMoments(page),
    candidateCount: ranking.length,
    scopeCount,
    embeddingSearchableCount: semantic?.length ?? 0,
    lexicalMatchCount: lexical?.length ?? 0,
    ...available,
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
