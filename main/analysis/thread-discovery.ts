/**
 * The second stage of the analysis: finds new threads. It looks at several entries together, because a thread runs
 * through more than one day.
 */

import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { AiTextFailedError } from '#services/ai/errors.ts'
import { countChatRequestTokens } from '#services/ai/request-budget.ts'
import { countTextTokens } from '#services/ai/token-count.ts'
import { getModelSafeContextTokens, MODEL_FOR } from '#shared/models.ts'
import {
  type AnalysisCheckpoint,
  isWaiting,
  type StagedMoment,
  type StagedResult,
  saveStagedRelations,
} from '../db-ops/staged-analysis.ts'
import { type CatalogThread, getAnalysisThreadContext } from '../db-ops/thread-catalog.ts'
import { outlineCatalog } from './catalog-room.ts'
import { log, logStageCompleted, type StageOptions } from './stages.ts'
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
/** How long an entry waits for others to join its batch while some are still being extracted. */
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
  for (const entry of ready) {
    const moments: StagedMoment[] = []
    for (const moment of entry.moments.filter(isWaiting)) {
      const isFull = !tryToAddMoment(entry, moment) || momentCount === MAX_DISCOVERY_MOMENTS
      if (isFull && momentCount > 0) return moments.length > 0 ? [...batch, { ...entry, moments }] : batch
      moments.push(moment)
      momentCount++
    }
    if (moments.length > 0) batch.push({ ...entry, moments })
    if (batch.length === MAX_DISCOVERY_ENTRIES) return batch
  }
  const hasWaited = batch.some(({ readyAt }) => now - readyAt >= DISCOVERY_WAIT_MS)
  return hasWaited || !extractionPending ? batch : []
}

const momentTokens = new WeakMap<StagedMoment, number>()
let fixedTokens: number | undefined

/**
 * Returns a function that adds a moment to the first request of the investigation. It returns false if the request is
 * then too long.
 */
function createTokenBudget(ready: AnalysisCheckpoint[], catalog: CatalogThread[]) {
  const { threads, tokens: catalogTokens } = outlineCatalog(catalog)
  const messages = createOpeningMessages(ready.flatMap(momentsFor), threads)
  // A text never has more tokens than bytes. In a young journal, this shows without counting tokens that everything
  // fits.
  const isSurelySmallEnough =
    Buffer.byteLength(JSON.stringify({ messages, tools: investigationTools() })) <= DISCOVERY_INPUT_LIMIT
  if (isSurelySmallEnough) return () => true
  fixedTokens ??= countChatRequestTokens({ messages: createOpeningMessages([], []), tools: investigationTools() })
  let usedTokens = fixedTokens + catalogTokens
  return (entry: AnalysisCheckpoint, moment: StagedMoment) => {
    const tokens =
      momentTokens.get(moment) ?? countTextTokens(JSON.stringify(JSON.stringify(toInvestigatedMoment(entry, moment))))
    momentTokens.set(moment, tokens)
    usedTokens += tokens
    return usedTokens <= DISCOVERY_INPUT_LIMIT
  }
}

const momentsFor = (entry: AnalysisCheckpoint) => entry.moments.map((moment) => toInvestigatedMoment(entry, moment))

function toInvestigatedMoment({ entryId, date }: AnalysisCheckpoint, moment: StagedMoment): InvestigatedMoment {
  const { id, name, summary, description } = moment
  return { id, name, summary, description: description ?? '', entry_id: entryId, entry_date: date }
}

/**
 * Finds new threads for these moments and stores them. If the investigation fails, the entries continue without new
 * threads.
 */
export async function discover(
  entries: AnalysisCheckpoint[],
  catalog: CatalogThread[],
  options: StageOptions,
): Promise<StagedResult> {
  const startedAt = Date.now()
  const [firstEntry] = entries
  const isCompact = entries.length === 1 && firstEntry !== undefined && !fitsIntoRequest(firstEntry, catalog)
  const moments = entries.flatMap(momentsFor).map((moment) => (isCompact ? { ...moment, description: '' } : moment))
  const { plan, inspected } = await investigateOrSkip(moments, catalog, { ...options, isCompact })
  options.signal.throwIfAborted()
  const getMomentId = (index: number) => moments[index]?.id ?? ''
  const result = saveStagedRelations({
    entries,
    newThreads: plan.threads,
    links: plan.threads.flatMap(({ ref, current_moment_indices, other_moment_ids }) => {
      const momentIds = [...current_moment_indices.map(getMomentId), ...other_moment_ids]
      return momentIds.map((momentId) => ({ momentId, threadRef: ref, anchorText: null }))
    }),
    inputsAreCurrent: () => isPlanCurrent(plan, { moments, inspected }, getAnalysisThreadContext()),
  })
  logStageCompleted('Find threads', startedAt, { momentCount: moments.length, newThreadCount: plan.threads.length })
  return result
}

/** Returns whether a request has enough space for an entry with the full text of its moments. */
function fitsIntoRequest(entry: AnalysisCheckpoint, catalog: CatalogThread[]): boolean {
  const tryToAddMoment = createTokenBudget([entry], catalog)
  return entry.moments.every((moment) => tryToAddMoment(entry, moment))
}

async function investigateOrSkip(
  moments: InvestigatedMoment[],
  catalog: CatalogThread[],
  options: StageOptions & { isCompact: boolean },
): Promise<{ plan: ThreadPlan; inspected: InspectedMoments }> {
  try {
    return await investigateThreads(moments, outlineCatalog(catalog).threads, options)
  } catch (error) {
    options.signal.throwIfAborted() // an outage of the service aborts the signal
    if (error instanceof AiTextFailedError) throw error
    log.warn('Thread investigation ended without new threads', getAiErrorDiagnostics(error))
    return { plan: { threads: [] }, inspected: new Map() }
  }
}
