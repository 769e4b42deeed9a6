/**
 * The second stage: new threads for the moments of several entries together, since what runs through a life shows in more than
 * one day. First it is decided which entries are looked at now.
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
  type InspectedMoments,
  type InvestigatedMoment,
  investigateThreads,
  investigationTools,
  isPlanCurrent,
  openingMessages,
  type ThreadPlan,
} from './thread-investigation.ts'

const MAX_DISCOVERY_ENTRIES = 10
const MAX_DISCOVERY_MOMENTS = 64
/** How long an entry waits for others while some are still being cut into moments. */
export const DISCOVERY_WAIT_MS = 5000
const DISCOVERY_INPUT_LIMIT = Math.min(100_000, getModelSafeContextTokens(MODEL_FOR.threadDiscovery) - 16_000)

/**
 * The moments to look at now, by their entries, or none while it pays to wait for more. Entries come oldest first. The first
 * moment is taken however long it is.
 */
export function selectDiscoveryBatch(
  ready: AnalysisCheckpoint[],
  catalog: CatalogThread[],
  extractionPending: boolean,
  now = Date.now(),
): AnalysisCheckpoint[] {
  const takeRoom = takeRoomBeside(ready, catalog)
  const batch: AnalysisCheckpoint[] = []
  let count = 0
  for (const entry of ready) {
    const moments: StagedMoment[] = []
    for (const moment of entry.moments.filter(isWaiting)) {
      const isFull = !takeRoom(entry, moment) || count === MAX_DISCOVERY_MOMENTS
      if (isFull && count > 0) return moments.length > 0 ? [...batch, { ...entry, moments }] : batch
      moments.push(moment)
      count++
    }
    if (moments.length > 0) batch.push({ ...entry, moments })
    if (batch.length === MAX_DISCOVERY_ENTRIES) return batch
  }
  const hasWaited = batch.some(({ readyAt }) => now - readyAt >= DISCOVERY_WAIT_MS)
  return hasWaited || !extractionPending ? batch : []
}

const momentTokens = new WeakMap<StagedMoment, number>()
let fixedTokens: number | undefined

/** Answers whether the opening request still has room for one more moment, and takes that room. */
function takeRoomBeside(ready: AnalysisCheckpoint[], catalog: CatalogThread[]) {
  const { threads, tokens: catalogTokens } = outlineCatalog(catalog)
  const messages = openingMessages(ready.flatMap(describeMoments), threads)
  // A text never has more tokens than bytes, so a young journal needs no count.
  const isSmall = Buffer.byteLength(JSON.stringify({ messages, tools: investigationTools() })) <= DISCOVERY_INPUT_LIMIT
  if (isSmall) return () => true
  fixedTokens ??= countChatRequestTokens({ messages: openingMessages([], []), tools: investigationTools() })
  let taken = fixedTokens + catalogTokens
  return (entry: AnalysisCheckpoint, moment: StagedMoment) => {
    const tokens = momentTokens.get(moment) ?? countTextTokens(JSON.stringify(JSON.stringify(describe(entry, moment))))
    momentTokens.set(moment, tokens)
    taken += tokens
    return taken <= DISCOVERY_INPUT_LIMIT
  }
}

const describeMoments = (entry: AnalysisCheckpoint) => entry.moments.map((moment) => describe(entry, moment))

function describe({ entryId, date }: AnalysisCheckpoint, moment: StagedMoment): InvestigatedMoment {
  const { id, name, summary, description } = moment
  return { id, name, summary, description: description ?? '', entry_id: entryId, entry_date: date }
}

/**
 * Looks for new threads in these moments and stores what it finds. An investigation that leads nowhere ends without any, so
 * that the days can go on.
 */
export async function discover(
  entries: AnalysisCheckpoint[],
  catalog: CatalogThread[],
  options: StageOptions,
): Promise<StagedResult> {
  const startedAt = Date.now()
  const [only] = entries
  const isCompact = entries.length === 1 && only !== undefined && !hasRoomFor(only, catalog)
  const moments = entries
    .flatMap(describeMoments)
    .map((moment) => (isCompact ? { ...moment, description: '' } : moment))
  const { plan, inspected } = await investigate(moments, catalog, { ...options, isCompact })
  options.signal.throwIfAborted()
  const momentIdOf = (index: number) => moments[index]?.id ?? ''
  const stored = saveStagedRelations({
    entries,
    newThreads: plan.threads,
    links: plan.threads.flatMap(({ ref, current_moment_indices, other_moment_ids }) => {
      const momentIds = [...current_moment_indices.map(momentIdOf), ...other_moment_ids]
      return momentIds.map((momentId) => ({ momentId, threadRef: ref, anchorText: null }))
    }),
    inputsAreCurrent: () => isPlanCurrent(plan, { moments, inspected }, getAnalysisThreadContext()),
  })
  logStageCompleted('Find threads', startedAt, { momentCount: moments.length, newThreadCount: plan.threads.length })
  return stored
}

/** Whether an entry fits into one request with all its text. */
function hasRoomFor(entry: AnalysisCheckpoint, catalog: CatalogThread[]): boolean {
  const takeRoom = takeRoomBeside([entry], catalog)
  return entry.moments.every((moment) => takeRoom(entry, moment))
}

async function investigate(
  moments: InvestigatedMoment[],
  catalog: CatalogThread[],
  options: StageOptions & { isCompact: boolean },
): Promise<{ plan: ThreadPlan; inspected: InspectedMoments }> {
  try {
    return await investigateThreads(moments, outlineCatalog(catalog).threads, options)
  } catch (error) {
    options.signal.throwIfAborted() // an outage ends all work through its signal
    if (error instanceof AiTextFailedError) throw error
    log.warn('Thread investigation ended without new threads', getAiErrorDiagnostics(error))
    return { plan: { threads: [] }, inspected: new Map() }
  }
}
