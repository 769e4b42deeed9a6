import { setImmediate as nextTurn } from 'node:timers/promises'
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
  /** The method that answered, which may be less than was asked for. */
  retrieval: Retrieval
  moments: FoundMoment[]
  candidateCount: number
  scopeCount: number
  embeddingSearchableCount: number
  lexicalMatchCount: number
  availableFrom: DayKey | null
  availableTo: DayKey | null
}

/** Call it when a model is offered `find_moments`: what the search needs is then there before the model asks. */
export function prepareMomentSearch(): void {
  loadMomentVectors().catch(() => log.debug('Moment vectors are not loaded yet; the first search will try again'))
}

/**
 * By words, by meaning, or by both. When one of the two fails the other answers alone, unless the context is strict. Each
 * step has a turn of the event loop to itself, since some of them take as long as one may.
 */
export async function searchMomentsByQuery(
  query: string,
  scope: MomentSearchScope,
  requested: Retrieval,
  { limit, offset }: { limit: number; offset: number },
  context?: JournalToolContext,
): Promise<MomentSearchPage> {
  const attempt = async <Result>(method: Retrieval, run: () => Result | Promise<Result>): Promise<Result | null> => {
    if (requested !== method && requested !== 'hybrid') return null
    try {
      return await run()
    } catch (error) {
      if (context?.signal?.aborted || context?.strictRetrieval || isAiBatchBlockingError(error)) throw error
      log.debug('Moment retrieval unavailable; another method will be used if available', { method })
      return null
    }
  }

  // The service is asked first, so that all that is ranked below is the journal as it is at one moment.
  const vector = context && (await attempt('semantic', () => embedQuery(query, context)))
  // Right after an answer from the network, this turn still comes before all other events. The later ones let them in.
  await nextTurn()
  const { totalCount: scopeCount, ...available } = getMomentSearchScopeCoverage(scope)
  const moments = getSearchedMoments(scope)
  await nextTurn()
  const semantic = vector && (await attempt('semantic', () => rankMomentsByEmbedding(vector, moments)))
  await nextTurn()
  const lexical = await attempt('fts', () => rankMomentsByFts(query, moments))
  await nextTurn()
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
