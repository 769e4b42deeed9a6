/**
 * The second stage of the analysis: finds new threads. It looks at several entries together, because a thread runs
 * through more than one day.
 */

import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { AiTextFailedError } from '#services/ai/errors.ts'
import { countChatRequestTokens } from '#services/ai/request-budget.ts'
import { countTextTokens } from '#services/ai/token-count.ts'
import type { HistoricalRelation } from '#services/analysis/prepared-materialization.ts'
import { getModelSafeContextTokens, MODEL_FOR } from '#shared/models.ts'
import {
  type AnalysisCheckpoint,
  isWaitingForThreads,
  type StagedMoment,
  type StagedRelationsResult,
  saveStagedRelations,
} from '../db-ops/staged-analysis.ts'
import { type CatalogThread, getAnalysisThreadContext } from '../db-ops/thread-catalog.ts'
import { log, logStageCompleted, type StageOptions } from './stages.ts'
import { shortenCatalog } from './thread-catalog-tokens.ts'
import {
  createOpeningMessages,
  type InspectedMoments,
  type InvestigatedMoment,
  investigateThreads,
  investigationTools,
  isPlanCurrent,
  type ThreadPlan,
} from './thread-investigation.ts'

const MAX_DISCOVERY_ENTRIES = 10
const MAX_DISCOVERY_MOMENTS = 64
/** Milliseconds that an entry waits for others to join its batch while some are still being extracted. */
export const DISCOVERY_WAIT_MS = 5000
const DISCOVERY_INPUT_LIMIT = Math.min(100_000, getModelSafeContextTokens(MODEL_FOR.threadDiscovery) - 16_000)

/**
 * Selects the moments for the next batch, grouped by entry. `ready` must be sorted by day. Returns an empty list if the
 * batch should wait for more entries. The first moment is always selected, even if it is too long for a request.
 */
export function selectDiscoveryBatch(
  ready: AnalysisCheckpoint[],
  catalog: CatalogThread[],
  extractionPending: boolean,
  now = Date.now(),
): AnalysisCheckpoint[] {
  const tryToAddMoment = createTokenBudget(ready, catalog)
  const batch: AnalysisCheckpoint[] = []
  let momentCount = 0
  let isFull = false
  for (const entry of ready) {
    const moments: StagedMoment[] = []
    for (const moment of entry.moments.filter(isWaitingForThreads)) {
      const hasSpace = tryToAddMoment(entry, moment) && momentCount < MAX_DISCOVERY_MOMENTS
      isFull = !hasSpace && momentCount > 0
      if (isFull) break
      moments.push(moment)
      momentCount++
    }
    if (moments.length > 0) batch.push({ ...entry, moments })
    if (isFull || batch.length === MAX_DISCOVERY_ENTRIES) return batch
  }
  const hasWaited = batch.some(({ readyAt }) => now - readyAt >= DISCOVERY_WAIT_MS)
  return hasWaited || !extractionPending ? batch : []
}

const tokensByMoment = new WeakMap<StagedMoment, number>()
/** The number of tokens that a request has before moments and threads are added to it. */
let emptyRequestTokens: number | undefined

/**
 * Returns a function to call for each moment of a batch. It adds up their tokens, and returns false as soon as the
 * moments are too long for one request.
 */
function createTokenBudget(entries: AnalysisCheckpoint[], catalog: CatalogThread[]) {
  const { threads, tokens: catalogTokens } = shortenCatalog(catalog)
  const tools = investigationTools()
  const longestRequest = { messages: createOpeningMessages(momentsFor(entries), threads), tools }
  // Counting tokens is slow. A text never has more tokens than bytes, so if the bytes fit, the tokens fit as well.
  const doesEverythingFit = Buffer.byteLength(JSON.stringify(longestRequest)) <= DISCOVERY_INPUT_LIMIT
  if (doesEverythingFit) return () => true
  emptyRequestTokens ??= countChatRequestTokens({ messages: createOpeningMessages([], []), tools })
  let usedTokens = emptyRequestTokens + catalogTokens
  return (entry: AnalysisCheckpoint, moment: StagedMoment) => {
    usedTokens += countMomentTokens(entry, moment)
    return usedTokens <= DISCOVERY_INPUT_LIMIT
  }
}

function countMomentTokens(entry: AnalysisCheckpoint, moment: StagedMoment): number {
  const cachedTokens = tokensByMoment.get(moment)
  if (cachedTokens !== undefined) return cachedTokens
  // The moment is sent as JSON inside another JSON text, so it is stringified twice.
  const tokens = countTextTokens(JSON.stringify(JSON.stringify(toInvestigatedMoment(entry, moment))))
  tokensByMoment.set(moment, tokens)
  return tokens
}

function momentsFor(entries: AnalysisCheckpoint[]): InvestigatedMoment[] {
  return entries.flatMap((entry) => entry.moments.map((moment) => toInvestigatedMoment(entry, moment)))
}

function toInvestigatedMoment({ entryId, date }: AnalysisCheckpoint, moment: StagedMoment): InvestigatedMoment {
  const { id, name, summary, description } = moment
  return { id, name, summary, description: description ?? '', entry_id: entryId, entry_date: date }
}

/**
 * Finds new threads for the moments of these entries and stores them. If the investigation fails, the entries continue
 * without new threads.
 */
export async function discover(
  entries: AnalysisCheckpoint[],
  catalog: CatalogThread[],
  options: StageOptions,
): Promise<StagedRelationsResult> {
  const startedAt = Date.now()
  const isCompact = entries.length === 1 && !fitsIntoRequest(entries, catalog)
  const moments = momentsFor(entries).map((moment) => (isCompact ? { ...moment, description: '' } : moment))
  const { plan, inspected } = await investigateOrSkip(moments, catalog, { ...options, isCompact })
  options.signal.throwIfAborted()
  const result = saveStagedRelations({
    entries,
    newThreads: plan.threads,
    links: createLinks(plan, moments),
    inputsAreCurrent: () => isPlanCurrent(plan, { moments, inspected }, getAnalysisThreadContext()),
  })
  logStageCompleted('Find threads', startedAt, { momentCount: moments.length, newThreadCount: plan.threads.length })
  return result
}

/** Returns whether a request has enough space for all moments with their full text. */
function fitsIntoRequest(entries: AnalysisCheckpoint[], catalog: CatalogThread[]): boolean {
  const tryToAddMoment = createTokenBudget(entries, catalog)
  return entries.every((entry) => entry.moments.every((moment) => tryToAddMoment(entry, moment)))
}

/** Links each new thread to the moments that belong to it. */
function createLinks(plan: ThreadPlan, moments: InvestigatedMoment[]): HistoricalRelation[] {
  return plan.threads.flatMap(({ ref, current_moment_indices, other_moment_ids }) => {
    const currentMomentIds = current_moment_indices.map((index) => moments[index]?.id ?? '')
    const momentIds = [...currentMomentIds, ...other_moment_ids]
    return momentIds.map((momentId) => ({ momentId, threadRef: ref, anchorText: null }))
  })
}

async function investigateOrSkip(
  moments: InvestigatedMoment[],
  catalog: CatalogThread[],
  options: StageOptions & { isCompact: boolean },
): Promise<{ plan: ThreadPlan; inspected: InspectedMoments }> {
  try {
    return await investigateThreads(moments, shortenCatalog(catalog).threads, options)
  } catch (error) {
    options.signal.throwIfAborted() // after an outage of the service, the signal is aborted
    if (error instanceof AiTextFailedError) throw error
    log.warn('Thread investigation ended without new threads', getAiErrorDiagnostics(error))
    return { plan: { threads: [] }, inspected: new Map() }
  }
}
