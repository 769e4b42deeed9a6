/**
 * The second stage of the analysis: finds new threads. It looks at several entries together, because a thread runs
 * through more than one day.
 */

import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { AiTextFailedError } from '#services/ai/errors.ts'
import { countChatRequestTokens } from '#services/ai/request-budget.ts'
import { countTextTokens, getTokenUpperBound } from '#services/ai/token-count.ts'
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
import { serializeForRequest, shortenCatalog } from './thread-catalog-tokens.ts'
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
/** How many milliseconds a batch waits at most for entries whose moments are still being extracted. */
export const DISCOVERY_WAIT_MS = 5000
const DISCOVERY_INPUT_LIMIT = Math.min(100_000, getModelSafeContextTokens(MODEL_FOR.threadDiscovery) - 16_000)

/**
 * Selects the moments for the next batch, grouped by entry. `ready` must be sorted by day. Returns an empty list if the
 * batch should wait for more entries.
 */
export function selectDiscoveryBatch(
  ready: AnalysisCheckpoint[],
  catalog: CatalogThread[],
  extractionPending: boolean,
  now = Date.now(),
): AnalysisCheckpoint[] {
  const { batch, isFull } = fillBatch(ready, catalog)
  const hasWaited = batch.some(({ readyAt }) => now - readyAt >= DISCOVERY_WAIT_MS)
  const shouldWaitForMore = extractionPending && !isFull && !hasWaited
  return shouldWaitForMore ? [] : batch
}

/** The first moment is always selected, even if it is too long for a request. */
function fillBatch(
  entries: AnalysisCheckpoint[],
  catalog: CatalogThread[],
): { batch: AnalysisCheckpoint[]; isFull: boolean } {
  const addMomentAndCheckFit = createMomentFitCheck(entries, catalog)
  const batch: AnalysisCheckpoint[] = []
  let momentCount = 0
  for (const entry of entries) {
    const waitingMoments = entry.moments.filter(isWaitingForThreads)
    const moments: StagedMoment[] = []
    for (const moment of waitingMoments) {
      const hasSpace = addMomentAndCheckFit(entry, moment) && momentCount < MAX_DISCOVERY_MOMENTS
      const isFirstMoment = momentCount === 0
      if (!hasSpace && !isFirstMoment) break
      moments.push(moment)
      momentCount++
    }
    if (moments.length > 0) batch.push({ ...entry, moments })
    const isFull = moments.length < waitingMoments.length || batch.length === MAX_DISCOVERY_ENTRIES
    if (isFull) return { batch, isFull }
  }
  return { batch, isFull: false }
}

const tokensByMoment = new WeakMap<StagedMoment, number>()
/** The number of tokens that a request has before moments and threads are added to it. */
let emptyRequestTokens: number | undefined

/**
 * Returns a function to call for each moment of a batch, one after another. It adds up their tokens, and returns whether
 * the moment fits into a request together with all previous ones.
 */
function createMomentFitCheck(entries: AnalysisCheckpoint[], catalog: CatalogThread[]) {
  const { threads, tokens: catalogTokens } = shortenCatalog(catalog)
  const tools = investigationTools()
  const requestWithAllMoments = { messages: createOpeningMessages(momentsFor(entries), threads), tools }
  const doAllMomentsFit = getTokenUpperBound(JSON.stringify(requestWithAllMoments)) <= DISCOVERY_INPUT_LIMIT
  if (doAllMomentsFit) return () => true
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
  const tokens = countTextTokens(serializeForRequest(toInvestigatedMoment(entry, moment)))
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
  const addMomentAndCheckFit = createMomentFitCheck(entries, catalog)
  return entries.every((entry) => entry.moments.every((moment) => addMomentAndCheckFit(entry, moment)))
}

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
