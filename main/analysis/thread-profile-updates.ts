/**
 * Updates the profiles of threads, which are stored in their `summary`. A request contains up to ten threads, and up to
 * four requests run at the same time. Each profile is stored as soon as its request is done, unless its thread has
 * changed in the meantime.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { isCausedByText } from '#services/ai/errors.ts'
import { FailingTexts } from '#services/ai/failing-texts.ts'
import { PromptService } from '#services/ai/prompts/prompt-service.ts'
import { generateAndConvertObject } from '#services/ai/structured-output.ts'
import { validateThreadProfile } from '#services/ai/thread-profile.ts'
import { countTextTokens, getTokenUpperBound } from '#services/ai/token-count.ts'
import { type ThreadUpdateBatchResult, ThreadUpdateBatchResultSchema } from '#services/analysis/extraction-schemas.ts'
import { MODEL_FOR } from '#shared/models.ts'
import { settleWithConcurrency } from '../ai/settle-with-concurrency.ts'
import {
  findThreadIdsWithDueProfile,
  postponeThreadProfile,
  readMomentText,
  readThreadProfileSource,
  saveThreadProfile,
  type ThreadEvidence,
  type ThreadProfileSource,
} from '../db-ops/thread-profiles.ts'
import { log, MAX_MOMENT_TOKENS, STAGE_TIMEOUT_MS, type StageOptions } from './stages.ts'

const THREAD_UPDATE_BATCH_SIZE = 10
const MAX_CONCURRENT_THREAD_UPDATE_BATCHES = 4

/**
 * Maximum number of tokens for all moments of a request, and for the moments of one thread. Without these limits, a
 * long request would be cut off at an arbitrary place.
 */
const MAX_EVIDENCE_TOKENS = 100_000
const MAX_THREAD_EVIDENCE_TOKENS = 20_000
/**
 * The latest moments of a thread are sent with their full texts, up to this number of tokens in total. Older moments
 * are sent only with their name and summary.
 */
const MAX_THREAD_TEXT_TOKENS = 15_000

/**
 * Updates the profiles of threads that have just got new moments, and all other profiles that are due. Returns the
 * number of these threads, and the ids of those that changed during the request. Call this function again for the
 * changed threads.
 */
export async function refreshThreadProfiles(
  newMomentIdsByThread: Map<string, Set<string>>,
  options: StageOptions,
): Promise<{ count: number; outdatedIds: string[] }> {
  const dueThreadIds = [...new Set([...newMomentIdsByThread.keys(), ...findThreadIdsWithDueProfile()])]
  const batches = splitIntoBatches(dueThreadIds)
  const outcomes = await settleWithConcurrency(batches, MAX_CONCURRENT_THREAD_UPDATE_BATCHES, (threadIds) =>
    refreshBatch(threadIds, newMomentIdsByThread, options),
  )
  options.signal.throwIfAborted()
  const outdatedIds: string[] = []
  for (const outcome of outcomes) {
    if (outcome.status === 'rejected') throw outcome.reason
    outdatedIds.push(...outcome.value)
  }
  return { count: dueThreadIds.length, outdatedIds }
}

/** Updates the profiles of up to ten threads. Returns the ids of those that changed during the request. */
async function refreshBatch(
  threadIds: string[],
  newMomentIdsByThread: Map<string, Set<string>>,
  options: StageOptions,
): Promise<string[]> {
  const outdatedIds: string[] = []
  for (const sources of await readSourceBatches(threadIds, newMomentIdsByThread)) {
    const profiles = await generateProfiles(sources, options)
    outdatedIds.push(...(await saveProfiles(profiles, options.signal)))
  }
  return outdatedIds
}

function splitIntoBatches(threadIds: string[]): string[][] {
  const batches: string[][] = []
  for (let start = 0; start < threadIds.length; start += THREAD_UPDATE_BATCH_SIZE) {
    batches.push(threadIds.slice(start, start + THREAD_UPDATE_BATCH_SIZE))
  }
  return batches
}

/** Returns the ids of the threads whose new profiles weren't stored, because the threads have changed. */
async function saveProfiles(profiles: NewProfile[], signal: AbortSignal): Promise<string[]> {
  const outdatedIds: string[] = []
  for (const { source, summary } of profiles) {
    signal.throwIfAborted()
    const wasSaved = saveThreadProfile(source, summary)
    if (!wasSaved) outdatedIds.push(source.id)
    await nextTurn()
  }
  return outdatedIds
}

/**
 * Reads the moments of the threads, and divides the threads into requests that aren't too long. Threads without new
 * moments are left out.
 */
async function readSourceBatches(
  threadIds: string[],
  newMomentIdsByThread: Map<string, Set<string>>,
): Promise<ThreadProfileSource[][]> {
  const requests: ThreadProfileSource[][] = []
  let tokensLeft = 0
  for (const threadId of threadIds) {
    const source = readThreadProfileSource(threadId, [...(newMomentIdsByThread.get(threadId) ?? [])])
    if (!source || source.evidence.length === 0) continue
    const { evidence, tokens } = limitEvidence(source.evidence)
    if (tokens > tokensLeft) {
      requests.push([])
      tokensLeft = MAX_EVIDENCE_TOKENS
    }
    tokensLeft -= tokens
    requests.at(-1)?.push({ ...source, evidence })
    await nextTurn() // let the event loop run, because counting the tokens of many moments takes long
  }
  return requests
}

interface LimitedEvidence {
  evidence: ThreadEvidence[]
  tokens: number
  isComplete: boolean
}

/**
 * Selects the latest moments of a thread, as many as fit into a request. If there isn't enough space for all their
 * texts, the older moments are sent only with their name and summary.
 */
function limitEvidence(evidence: ThreadEvidence[]): LimitedEvidence {
  const limitedWithoutCounting = takeLatestEvidence(evidence, getTokenUpperBound)
  return limitedWithoutCounting.isComplete ? limitedWithoutCounting : takeLatestEvidence(evidence, countTextTokens)
}

function takeLatestEvidence(evidence: ThreadEvidence[], countTokens: (text: string) => number): LimitedEvidence {
  const latestMoments: ThreadEvidence[] = []
  let tokens = 0
  let hasSpaceForTexts = true
  for (const moment of evidence.toReversed()) {
    let sentMoment = moment
    if (hasSpaceForTexts) {
      const momentWithText = { ...moment, content: readMomentText(moment.id) }
      const momentTokens = countTokens(JSON.stringify(momentWithText))
      // Leave out a very long text, such as a pasted chat. It would take the space of all other texts.
      const isVeryLong = momentTokens > MAX_MOMENT_TOKENS
      if (!isVeryLong) {
        hasSpaceForTexts = tokens + momentTokens <= MAX_THREAD_TEXT_TOKENS
        if (hasSpaceForTexts) sentMoment = momentWithText
      }
    }
    tokens += countTokens(JSON.stringify(sentMoment))
    if (tokens > MAX_THREAD_EVIDENCE_TOKENS) break
    latestMoments.unshift(sentMoment)
  }
  const hasAllTexts = latestMoments.every(({ content }) => content !== undefined)
  const isComplete = latestMoments.length === evidence.length && hasAllTexts
  return { evidence: latestMoments, tokens, isComplete }
}

interface NewProfile {
  source: ThreadProfileSource
  summary: string
}

const failingTexts = new FailingTexts()
/**
 * Returns the key under which `failingTexts` remembers a thread. It contains the number of linked moments: a new moment
 * changes the text of the request, which may then succeed.
 */
const getSourceKey = ({ id, relationIds }: ThreadProfileSource) => `${id}:${relationIds.length}`

/**
 * Returns the profiles to store. If the response for several threads can't be used, each thread gets its own request. A
 * thread whose own request fails as well keeps its old profile for now.
 */
async function generateProfiles(sources: ThreadProfileSource[], options: StageOptions): Promise<NewProfile[]> {
  try {
    return await requestProfiles(sources, options)
  } catch (error) {
    options.signal.throwIfAborted()
    if (!isCausedByText(error)) throw error
    const [firstSource, ...otherSources] = sources
    if (firstSource && otherSources.length === 0) {
      postponeProfile(firstSource, error)
      return []
    }
    const profiles: NewProfile[] = []
    for (const source of sources) profiles.push(...(await generateProfiles([source], options)))
    return profiles
  }
}

function postponeProfile(source: ThreadProfileSource, error: unknown): void {
  log.warn('A thread keeps its profile for now', getAiErrorDiagnostics(error))
  const waitMs = failingTexts.recordFailure(error, getSourceKey(source))
  if (waitMs > 0) postponeThreadProfile(source, waitMs)
}

async function requestProfiles(sources: ThreadProfileSource[], options: StageOptions): Promise<NewProfile[]> {
  const threads = sources.map(toPromptThread)
  const { messages } = await new PromptService().getPrompt('thread_update', { threads_json: JSON.stringify(threads) })
  const llm = {
    ...options,
    model: MODEL_FOR.threadProfiles,
    reasoning_effort: 'none',
    timeout: STAGE_TIMEOUT_MS,
  } as const
  const convert = (response: ThreadUpdateBatchResult) => toNewProfiles(sources, response)
  const sendRequest = (signal: AbortSignal) =>
    generateAndConvertObject(messages, ThreadUpdateBatchResultSchema, 'thread_update', { ...llm, signal }, convert)
  const isolateFailure = failingTexts.getFailureIsolation(...sources.map(getSourceKey))
  return analysisRequestPolicy.run(options.signal, sendRequest, { isolateFailure })
}

function toPromptThread({ name, type, summary, evidence }: ThreadProfileSource, index: number) {
  return {
    thread_key: `T${index + 1}`,
    thread: { name: name ?? '', type, current_summary: summary ?? '' },
    new_moments: evidence,
  }
}

/** Throws if the response is invalid, or if a thread is left without a profile. */
function toNewProfiles(sources: ThreadProfileSource[], response: ThreadUpdateBatchResult): NewProfile[] {
  const newSummaries = indexBatchDecisions(sources, response)
  return sources.map((source, index) => {
    const summary = newSummaries.get(`T${index + 1}`) ?? source.summary
    if (!summary?.trim()) throw new Error('New thread requires an initial summary')
    return { source, summary: validateThreadProfile(summary) }
  })
}

/**
 * Returns the new profile for each thread key, or null if the thread keeps its old one. Throws unless there is exactly
 * one decision for each thread.
 */
function indexBatchDecisions(
  batch: ThreadProfileSource[],
  { decisions }: ThreadUpdateBatchResult,
): Map<string, string | null> {
  if (decisions.length !== batch.length) {
    throw new Error(`thread_update returned ${decisions.length} decisions for ${batch.length} threads`)
  }
  const newSummaries = new Map<string, string | null>()
  for (const { thread_key, decision, summary } of decisions) {
    const isKnown = Number(thread_key.slice(1)) <= batch.length
    if (!isKnown) throw new Error(`thread_update returned unknown thread_key ${thread_key}`)
    if (newSummaries.has(thread_key)) throw new Error(`thread_update returned duplicate thread_key ${thread_key}`)
    if (decision === 'keep' && summary !== null) {
      throw new Error(`thread_update keep decision must use a null summary for ${thread_key}`)
    }
    if (decision === 'replace' && summary === null) {
      throw new Error(`thread_update replace decision omitted the summary for ${thread_key}`)
    }
    newSummaries.set(thread_key, summary)
  }
  return newSummaries
}
