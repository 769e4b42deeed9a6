/**
 * Keeps the profiles of threads up to date: ten threads a request, four requests at a time. A profile is written as soon as it
 * is there, if the thread is still what the model was shown.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { isUnusableAnswer } from '#services/ai/errors.ts'
import { FailingTexts } from '#services/ai/failing-texts.ts'
import { PromptService } from '#services/ai/prompts/prompt-service.ts'
import { generateObject } from '#services/ai/structured-output.ts'
import { validateThreadProfile } from '#services/ai/thread-profile.ts'
import { countTextTokens } from '#services/ai/token-count.ts'
import { type ThreadUpdateBatchResult, ThreadUpdateBatchResultSchema } from '#services/analysis/extraction-schemas.ts'
import { MODEL_FOR } from '#shared/models.ts'
import { settleWithConcurrency } from '../ai/settle-with-concurrency.ts'
import {
  findDueThreadProfiles,
  readMomentText,
  readThreadProfileSource,
  refuseThreadProfile,
  saveThreadProfile,
  type ThreadEvidence,
  type ThreadProfileSource,
} from '../db-ops/thread-profiles.ts'
import { log, MAX_MOMENT_TOKENS, STAGE_TIMEOUT_MS, type StageOptions } from './stages.ts'

const THREAD_UPDATE_BATCH_SIZE = 10
const MAX_CONCURRENT_THREAD_UPDATE_BATCHES = 4

/** Of one request, and of one thread in it. A long history would otherwise be cut off anywhere. */
const MAX_EVIDENCE_TOKENS = 100_000
const MAX_THREAD_EVIDENCE_TOKENS = 20_000
/** Of that, what the latest moments may take with all their text. The older ones are told by name and summary. */
const MAX_THREAD_TEXT_TOKENS = 15_000

/**
 * All threads whose profiles are due, and those that have just gained moments. Answers how many these were, and which of them
 * changed meanwhile: for them it has to be asked again.
 */
export async function refreshThreadProfiles(
  gained: Map<string, Set<string>>,
  options: StageOptions,
): Promise<{ count: number; outdated: string[] }> {
  const due = [...new Set([...gained.keys(), ...findDueThreadProfiles()])]
  const batches = Array.from({ length: Math.ceil(due.length / THREAD_UPDATE_BATCH_SIZE) }, (_, index) =>
    due.slice(index * THREAD_UPDATE_BATCH_SIZE, (index + 1) * THREAD_UPDATE_BATCH_SIZE),
  )
  const outdated: string[] = []
  const outcomes = await settleWithConcurrency(batches, MAX_CONCURRENT_THREAD_UPDATE_BATCHES, async (threadIds) => {
    for (const sources of await readSources(threadIds, gained)) {
      for (const { source, summary } of await planProfiles(sources, options)) {
        options.signal.throwIfAborted()
        if (!saveThreadProfile(source, summary)) outdated.push(source.id)
        await nextTurn()
      }
    }
  })
  options.signal.throwIfAborted()
  for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason
  return { count: due.length, outdated }
}

/** In as many requests as their evidence needs. Threads without any are left out. */
async function readSources(threadIds: string[], gained: Map<string, Set<string>>): Promise<ThreadProfileSource[][]> {
  const requests: ThreadProfileSource[][] = []
  let room = 0
  for (const threadId of threadIds) {
    const source = readThreadProfileSource(threadId, [...(gained.get(threadId) ?? [])])
    if (!source || source.evidence.length === 0) continue
    const { evidence, tokens } = limitEvidence(source.evidence)
    if (tokens > room) {
      requests.push([])
      room = MAX_EVIDENCE_TOKENS
    }
    room -= tokens
    requests.at(-1)?.push({ ...source, evidence })
    await nextTurn() // counting a long history takes its time
  }
  return requests
}

interface Limited {
  evidence: ThreadEvidence[]
  tokens: number
  isWhole: boolean
}

/** Of a long history the older moments come without their text, and the oldest not at all. */
function limitEvidence(evidence: ThreadEvidence[]): Limited {
  // No text has more tokens than bytes, and most histories are short enough to need no count.
  const bySize = takeLatest(evidence, Buffer.byteLength)
  return bySize.isWhole ? bySize : takeLatest(evidence, countTextTokens)
}

function takeLatest(evidence: ThreadEvidence[], measure: (text: string) => number): Limited {
  const kept: ThreadEvidence[] = []
  let tokens = 0
  let isTextLeft = true
  for (const outline of evidence.toReversed()) {
    let shown = outline
    if (isTextLeft) {
      const whole = { ...outline, content: readMomentText(outline.id) }
      const size = measure(JSON.stringify(whole))
      // A pasted chat is told by name and summary, or it would take the text from all others.
      const isTooLong = size > MAX_MOMENT_TOKENS
      isTextLeft = isTooLong || tokens + size <= MAX_THREAD_TEXT_TOKENS
      if (isTextLeft && !isTooLong) shown = whole
    }
    tokens += measure(JSON.stringify(shown))
    if (tokens > MAX_THREAD_EVIDENCE_TOKENS) break
    kept.unshift(shown)
  }
  const isWhole = kept.length === evidence.length && kept.every(({ content }) => content !== undefined)
  return { evidence: kept, tokens, isWhole }
}

interface PlannedProfile {
  source: ThreadProfileSource
  summary: string
}

const failing = new FailingTexts()
/** With each moment that it gains, a thread is another text. */
const keyOf = ({ id, relationIds }: ThreadProfileSource) => `${id}:${relationIds.length}`

/**
 * The profiles to write; a thread keeps the one that it has when the model finds it right. Where no answer for all of them can
 * be used, each is asked for by itself, and only the one that is refused again goes without.
 */
async function planProfiles(sources: ThreadProfileSource[], options: StageOptions): Promise<PlannedProfile[]> {
  try {
    return await requestProfiles(sources, options)
  } catch (error) {
    options.signal.throwIfAborted()
    if (!isUnusableAnswer(error)) throw error
    const [only, ...others] = sources
    if (only && others.length === 0) {
      log.warn('A thread keeps its profile for now', getAiErrorDiagnostics(error))
      const waitMs = failing.waitAfter(error, keyOf(only))
      if (waitMs > 0) refuseThreadProfile(only, waitMs)
      return []
    }
    const profiles: PlannedProfile[] = []
    for (const source of sources) profiles.push(...(await planProfiles([source], options)))
    return profiles
  }
}

async function requestProfiles(sources: ThreadProfileSource[], options: StageOptions): Promise<PlannedProfile[]> {
  const threads = sources.map(({ name, type, summary, evidence }, index) => ({
    thread_key: `T${index + 1}`,
    thread: { name: name ?? '', type, current_summary: summary ?? '' },
    new_moments: evidence,
  }))
  const { messages } = await new PromptService().getPrompt('thread_update', { threads_json: JSON.stringify(threads) })
  const llm = {
    ...options,
    model: MODEL_FOR.threadProfiles,
    reasoning_effort: 'none',
    timeout: STAGE_TIMEOUT_MS,
  } as const
  const read = (answer: ThreadUpdateBatchResult) => readProfiles(sources, answer)
  const ask = (signal: AbortSignal) =>
    generateObject(messages, ThreadUpdateBatchResultSchema, 'thread_update', { ...llm, signal }, read)
  const failsAlone = failing.failsAlone(...sources.map(keyOf))
  return read(await analysisRequestPolicy.run(options.signal, ask, { failsAlone }))
}

/** Exactly one decision for each thread, and a first profile for each that has none. */
function readProfiles(sources: ThreadProfileSource[], { decisions }: ThreadUpdateBatchResult): PlannedProfile[] {
  if (decisions.length !== sources.length) {
    throw new Error(`thread_update returned ${decisions.length} decisions for ${sources.length} threads`)
  }
  const profiles = new Map<string, string | null>()
  for (const { thread_key, decision, summary } of decisions) {
    const isKnown = Number(thread_key.slice(1)) <= sources.length
    if (!isKnown) throw new Error(`thread_update returned unknown thread_key ${thread_key}`)
    if (profiles.has(thread_key)) throw new Error(`thread_update returned duplicate thread_key ${thread_key}`)
    if (decision === 'keep' && summary !== null) {
      throw new Error(`thread_update keep decision must use a null summary for ${thread_key}`)
    }
    if (decision === 'replace' && summary === null) {
      throw new Error(`thread_update replace decision omitted the summary for ${thread_key}`)
    }
    profiles.set(thread_key, summary)
  }
  return sources.map((source, index) => {
    const summary = profiles.get(`T${index + 1}`) ?? source.summary
    if (!summary?.trim()) throw new Error('New thread requires an initial summary')
    return { source, summary: validateThreadProfile(summary) }
  })
}
