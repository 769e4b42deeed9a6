/**
 * Analyses finished entries, oldest day first. Each entry goes through these phases:
 *
 *     waiting ──▶ extracting ──▶ ready ──▶ linking ──▶ done
 *
 * - extracting: a model divides the entry into moments. Up to ten entries are extracted at the same time.
 * - linking: the moments are linked to threads. Several entries are linked together, one batch after another.
 *
 * Every result is stored at once. An interruption only costs the requests that were running.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import type { AccessToken } from '#services/ai/chat-types.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import type { DayKey } from '#shared/day-key.ts'
import { pluralize } from '#shared/pluralize.ts'
import { aiWorkCoordinator } from '../ai/work-coordinator.ts'
import { AnalysisInputChangedError } from '../db-ops/analysis-input-changed.ts'
import {
  findRunningAttempt,
  markAnalysesIdle,
  markAnalysisFailed,
  markAnalysisRunning,
} from '../db-ops/analysis-status.ts'
import { getEntryById } from '../db-ops/entries.ts'
import type { AnalysisEntry } from '../db-ops/entry-analysis.ts'
import { isReservedForOtherDevice } from '../db-ops/other-device-reservations.ts'
import { type AnalysisCheckpoint, completeWhenNothingWaits, readAnalysisCheckpoint } from '../db-ops/staged-analysis.ts'
import { getAnalysisThreadContext } from '../db-ops/thread-catalog.ts'
import { type BatchEvents, resolveAnalysisBatch } from './analysis-batch.ts'
import { notifyAnalysisCompleted, notifyAnalysisSchedulingChanged } from './analysis-notices.ts'
import { countCatalogTokens } from './catalog-room.ts'
import { extractAndSaveMoments } from './moment-extraction.ts'
import { prepareMomentsInWorker } from './moment-preparation.ts'
import { ProblemEntries } from './problem-entries.ts'
import { AnalysisStageError, formatHumanDuration, log, type StageName, type StageOptions } from './stages.ts'
import { DISCOVERY_WAIT_MS, selectDiscoveryBatch } from './thread-discovery.ts'
import { refreshThreadProfiles } from './thread-profile-updates.ts'

const MAX_ENTRY_EXTRACTIONS = 10
/** An entry fails if its data changes this often while models are working on it. */
const MAX_INPUT_CHANGES = 3
/**
 * After this many failures in a row at the same stage, the service is probably the cause, so all background AI work is
 * paused.
 */
const MAX_FAILURES_IN_A_ROW = 3

type Phase = 'waiting' | 'extracting' | 'ready' | 'linking' | 'done'

interface AnalysisPipelineEntry extends AnalysisEntry {
  phase: Phase
  hasFailed: boolean
  /** The moments that still need threads. Only set in the phases "ready" and "linking". */
  checkpoint: AnalysisCheckpoint | null
  /** Aborts the extraction. Only set while it is running. */
  controller: AbortController | null
  /** How often the journal has changed during a request since the last stored result. */
  inputChanges: number
  startedAt: number
}

interface AnalysisQueueOptions {
  accessToken: AccessToken
  proxyUrl: string
  /** Returns whether the journal is open and the AI service can be used. */
  mayRun: () => boolean
  /** Called when the moments of an entry were stored. */
  onExtracted: (entryId: string) => void
}

export class AnalysisQueue {
  readonly #options: AnalysisQueueOptions
  #pipeline: AnalysisPipelineEntry[] = []
  #isActive = false
  #analysisQueueStartedAt = 0
  /** Aborted when the pipeline is cleared. */
  #pipelineController = new AbortController()
  #tickRunning = false
  #tickRequested = false
  #runningBatch: { controller: AbortController; ended: Promise<void> } | null = null
  #discoveryTimer: NodeJS.Timeout | undefined
  #summaryRefresh: Promise<void> | null = null
  /** The moments that were linked to each thread since its profile (`summary`) was last updated. */
  #pendingSummaries = new Map<string, Set<string>>()
  readonly #failuresInARow = new Map<StageName, number>()
  readonly #problemEntries = new ProblemEntries()

  constructor(options: AnalysisQueueOptions) {
    this.#options = options
  }

  get isActive(): boolean {
    return this.#isActive
  }

  /** Number of running extractions, plus one while a batch is being linked. */
  get jobCount(): number {
    return this.#pipeline.filter(({ controller }) => controller).length + (this.#runningBatch ? 1 : 0)
  }

  get hasWork(): boolean {
    return this.#isActive || this.jobCount > 0 || this.#pipeline.some(isOpen)
  }

  getPhase(entryId: string): Phase | null {
    return this.#find(entryId)?.phase ?? null
  }

  /** Returns how many entries come before this one, counted from the first that isn't done. */
  getQueuePosition(entryId: string): number {
    const index = this.#pipeline.findIndex((entry) => entry.entryId === entryId && isOpen(entry))
    return index < 0 ? 0 : index - this.#pipeline.findIndex(isOpen)
  }

  /** Analyses these entries in the given order, which must be by day. */
  start(entries: AnalysisEntry[]): void {
    // Set the entries first: `#setAiAnalysisActive` may already start their extraction.
    this.#pipeline = entries.map(toPipelineEntry)
    this.#analysisQueueStartedAt = Date.now()
    this.#failuresInARow.clear()
    log.info(`Analyzing ${entries.length} ${pluralize(entries.length, 'entry', 'entries')}`)
    this.#setAiAnalysisActive(true)
    notifyAnalysisSchedulingChanged()
    this.scheduleTick()
  }

  /**
   * Adds an entry at the place of its day. Returns false if it is already waiting or being analysed. Call
   * `scheduleTick` to start it.
   */
  add(entry: AnalysisEntry): boolean {
    const existing = this.#find(entry.entryId)
    if (existing && isOpen(existing)) return false
    this.#pipeline = this.#pipeline.filter((other) => other !== existing)
    const laterIndex = this.#pipeline.findIndex(({ entryDate }) => entryDate > entry.entryDate)
    this.#pipeline.splice(laterIndex < 0 ? this.#pipeline.length : laterIndex, 0, toPipelineEntry(entry))
    return true
  }

  /** Removes an entry that was reopened or deleted, and aborts its requests. */
  remove(entryId: string): { wasQueued: boolean; wasLinking: boolean } {
    this.#problemEntries.remove(entryId)
    const entry = this.#find(entryId)
    if (!entry) return { wasQueued: false, wasLinking: false }
    this.#pipeline = this.#pipeline.filter((other) => other !== entry)
    const wasLinking = entry.phase === 'linking'
    entry.controller?.abort()
    if (wasLinking) this.#runningBatch?.controller.abort()
    if (this.#isActive && !this.#pipeline.some(isOpen) && this.jobCount === 0) {
      this.#setAiAnalysisActive(false)
      notifyAnalysisCompleted()
    } else this.scheduleTick()
    return { wasQueued: isOpen(entry), wasLinking }
  }

  /**
   * Stops all work and clears the queue. The stored status of unfinished entries becomes "idle", and the next start
   * goes on with them.
   */
  pause(): void {
    this.#setAiAnalysisActive(false)
    if (analysisRequestPolicy.blocked) {
      const runningEntries = this.#pipeline.filter(({ phase }) => phase === 'extracting' || phase === 'linking')
      this.#problemEntries.addInterrupted(runningEntries.map(({ entryId }) => entryId))
    }
    const openIds = this.#pipeline.filter(isOpen).map(({ entryId }) => entryId)
    this.clearPipeline()
    try {
      if (openIds.length > 0) markAnalysesIdle(openIds)
    } catch (error) {
      log.warn('Could not persist interrupted analysis state', getAiErrorDiagnostics(error))
    }
  }

  /** Call this before a failed entry is analysed again. */
  addRetriedEntry(entryId: string): void {
    this.#problemEntries.addRetried(entryId)
  }

  /** Stops all work without changing the stored status of the entries. The next start finds them by this status. */
  async stop(): Promise<void> {
    const batchEnded = this.#runningBatch?.ended
    this.clearPipeline()
    this.#setAiAnalysisActive(false)
    await batchEnded
  }

  clearPipeline(): void {
    const run = this.#pipelineController
    this.#pipelineController = new AbortController()
    const controllers = [run, this.#runningBatch?.controller, ...this.#pipeline.map(({ controller }) => controller)]
    this.#pipeline = []
    clearTimeout(this.#discoveryTimer)
    this.#pendingSummaries.clear()
    this.#runningBatch = null
    this.#summaryRefresh = null
    for (const controller of controllers) controller?.abort(new Error('Analysis interrupted'))
    notifyAnalysisSchedulingChanged()
  }

  #setAiAnalysisActive(isActive: boolean) {
    this.#isActive = isActive
    aiWorkCoordinator.setAnalysisDemand(isActive)
    if (!isActive) aiWorkCoordinator.releaseAnalysis()
  }

  /** Starts all work that can start now. A call during a running tick leads to one more tick after it. */
  scheduleTick(): void {
    if (!this.#isActive) return
    this.#tickRequested = true
    if (this.#tickRunning) return
    this.#tickRunning = true
    try {
      while (this.#tickRequested && this.#isActive) {
        this.#tickRequested = false
        this.#tick()
      }
    } finally {
      this.#tickRunning = false
    }
  }

  #tick() {
    if (!this.#options.mayRun()) return this.#setAiAnalysisActive(false)
    if (!aiWorkCoordinator.tryAcquireAnalysis()) return // a chapter is being written; its end leads to the next tick
    if (!this.#pipeline.some(isOpen) && this.jobCount === 0) return this.#completeAnalysisQueue()
    const startable = this.#problemEntries.selectStartable(this.#pipeline.filter(isOpen))
    for (const entry of startable.filter(({ phase }) => phase === 'waiting')) {
      if (this.#extractionCount >= MAX_ENTRY_EXTRACTIONS || !this.#isActive) break
      void this.#startExtraction(entry)
    }
    this.#startNextBatch()
  }

  get #extractionCount(): number {
    return this.#pipeline.filter(({ phase }) => phase === 'extracting').length
  }

  #completeAnalysisQueue() {
    const failed = this.#pipeline.filter(({ hasFailed }) => hasFailed).length
    const succeeded = this.#pipeline.length - failed
    const duration = formatHumanDuration(Date.now() - this.#analysisQueueStartedAt)
    log.info(`Analysis complete · ${succeeded} succeeded · ${failed} failed · ${duration}`)
    this.#setAiAnalysisActive(false)
    notifyAnalysisSchedulingChanged()
    notifyAnalysisCompleted()
  }

  /** Never rejects. */
  async #startExtraction(entry: AnalysisPipelineEntry): Promise<void> {
    const controller = new AbortController()
    entry.phase = 'extracting'
    entry.controller = controller
    entry.startedAt = Date.now()
    notifyAnalysisSchedulingChanged()
    try {
      await nextTurn() // keep the main process responsive if many entries start that only need to be resumed
      controller.signal.throwIfAborted()
      await countCatalogTokens()
      controller.signal.throwIfAborted()
      if (isReservedForOtherDevice(entry.entryId) || completeWhenNothingWaits(entry.entryId))
        return this.#markDone(entry)
      markAnalysisRunning(entry.entryId)
      const checkpoint = readAnalysisCheckpoint(entry.entryId) ?? (await this.#extractMoments(entry, controller.signal))
      controller.signal.throwIfAborted()
      if (checkpoint) this.#markReady(entry, checkpoint)
      else this.#markDone(entry)
    } catch (error) {
      if (!controller.signal.aborted && this.#pipeline.includes(entry)) this.#handleFailure(entry, error)
    } finally {
      entry.controller = null
      notifyAnalysisSchedulingChanged()
      this.scheduleTick()
    }
  }

  /** Returns null if the entry contains no moments, or if it was reopened, deleted or analysed by another device. */
  async #extractMoments({ entryId }: AnalysisPipelineEntry, signal: AbortSignal): Promise<AnalysisCheckpoint | null> {
    const attemptId = findRunningAttempt(entryId)
    const stored = getEntryById(entryId)
    if (!attemptId || !stored?.content) return null
    const entry = { entryId, entryDate: stored.entry_date, content: stored.content, attemptId }
    const { checkpoint } = await this.#runWithPolicy(
      signal,
      (options) => extractAndSaveMoments(entry, options, prepareMomentsInWorker),
      this.#problemEntries.failsAlone(entryId),
    )
    this.#failuresInARow.delete('Extract moments')
    return checkpoint
  }

  /** Sends requests that are aborted when background AI work is paused. */
  #runWithPolicy<Result>(
    signal: AbortSignal,
    ask: (options: StageOptions) => Promise<Result>,
    failsAlone = false,
  ): Promise<Result> {
    const { accessToken, proxyUrl } = this.#options
    return analysisRequestPolicy.run(signal, (scoped) => ask({ accessToken, proxyUrl, signal: scoped }), { failsAlone })
  }

  #markReady(entry: AnalysisPipelineEntry, checkpoint: AnalysisCheckpoint) {
    entry.phase = 'ready'
    entry.checkpoint = checkpoint
    this.#options.onExtracted(entry.entryId)
  }

  #markDone(entry: AnalysisPipelineEntry) {
    entry.phase = 'done'
    this.#problemEntries.remove(entry.entryId)
    const count = entry.checkpoint?.moments.length ?? 0
    const moments = `${count} ${pluralize(count, 'moment', 'moments')}`
    const duration = formatHumanDuration(Date.now() - entry.startedAt)
    log.info(`Entry ${this.#getEntryLabel(entry)} complete · ${moments} · ${duration}`)
    entry.checkpoint = null // free the memory: a queue can contain years of entries
  }

  #getEntryLabel = (entry: AnalysisPipelineEntry) => `${this.#pipeline.indexOf(entry) + 1}/${this.#pipeline.length}`

  /**
   * Marks one entry as failed. An outage of the service doesn't get here: it pauses all background AI work, which
   * clears the queue.
   */
  #handleFailure(entry: AnalysisPipelineEntry, error: unknown) {
    if (error instanceof AnalysisInputChangedError && ++entry.inputChanges < MAX_INPUT_CHANGES)
      return this.#startOver(entry)
    const stage = error instanceof AnalysisStageError ? error.stage : 'Extract moments'
    entry.phase = 'done'
    entry.hasFailed = true
    const wasExpected = this.#problemEntries.removeFailed(entry.entryId)
    log.error(
      `Entry ${this.#getEntryLabel(entry)} failed during ${stage}; it can be retried`,
      getAiErrorDiagnostics(error),
    )
    markAnalysisFailed(entry.entryId, stage)
    if (wasExpected || error instanceof AnalysisInputChangedError) return
    const failures = (this.#failuresInARow.get(stage) ?? 0) + 1
    this.#failuresInARow.set(stage, failures)
    if (failures >= MAX_FAILURES_IN_A_ROW) analysisRequestPolicy.pause('service_unavailable')
  }

  /** Analyses the entry again with its current text, or removes it if it was reopened or deleted. */
  #startOver(entry: AnalysisPipelineEntry) {
    if (!getEntryById(entry.entryId)?.is_finished) this.#pipeline = this.#pipeline.filter((other) => other !== entry)
    entry.phase = 'waiting'
  }

  #startNextBatch() {
    clearTimeout(this.#discoveryTimer)
    if (this.#runningBatch) return
    const ready = this.#pipeline.flatMap(({ phase, checkpoint }) =>
      phase === 'ready' && checkpoint ? [checkpoint] : [],
    )
    if (ready.length === 0) return
    const batch = selectDiscoveryBatch(ready, getAnalysisThreadContext(), this.#extractionCount > 0)
    if (batch.length > 0) {
      const controller = new AbortController()
      this.#runningBatch = { controller, ended: this.#startDiscovery(batch, controller) }
      return
    }
    const batchDueAt = Math.min(...ready.map(({ readyAt }) => readyAt)) + DISCOVERY_WAIT_MS
    this.#discoveryTimer = setTimeout(() => this.scheduleTick(), Math.max(0, batchDueAt - Date.now()))
  }

  /** Never rejects. */
  async #startDiscovery(batch: AnalysisCheckpoint[], controller: AbortController): Promise<void> {
    const run = this.#pipelineController.signal
    const entryIds = new Set(batch.map(({ entryId }) => entryId))
    for (const entry of this.#pipeline) if (entryIds.has(entry.entryId)) entry.phase = 'linking'
    const failsAlone = batch.every(({ entryId }) => this.#problemEntries.failsAlone(entryId))
    try {
      const ask = (options: StageOptions) => resolveAnalysisBatch(batch, options, this.#batchEvents)
      await this.#runWithPolicy(controller.signal, ask, failsAlone)
    } catch (error) {
      // An entry of the batch was reopened, or the queue was cleared.
      const isExpected = run.aborted || controller.signal.aborted
      if (!isExpected) log.warn('Analysis batch ended early', getAiErrorDiagnostics(error))
    }
    if (run.aborted) return
    for (const entry of this.#pipeline) if (entry.phase === 'linking') this.#continueAfterBatch(entry)
    this.#runningBatch = null
    this.refreshSummaries()
    notifyAnalysisSchedulingChanged()
    this.scheduleTick()
  }

  readonly #batchEvents: BatchEvents = {
    onStored: (entryIds, { momentIdsByThread }) => {
      for (const entry of this.#pipeline) if (entryIds.includes(entry.entryId)) entry.inputChanges = 0
      for (const [threadId, momentIds] of momentIdsByThread) {
        this.#pendingSummaries.set(threadId, new Set([...momentIds, ...(this.#pendingSummaries.get(threadId) ?? [])]))
      }
    },
    onLinked: () => {
      this.#failuresInARow.delete('Link threads')
      this.#problemEntries.noteServiceAnswer()
    },
    onFailed: (entryId, error) => {
      const entry = this.#find(entryId)
      if (entry) this.#handleFailure(entry, error)
    },
  }

  /** If the batch didn't include all of the entry's moments, the others go into a later batch. */
  #continueAfterBatch(entry: AnalysisPipelineEntry) {
    const checkpoint = readAnalysisCheckpoint(entry.entryId)
    if (checkpoint) Object.assign(entry, { phase: 'ready', checkpoint })
    else if (findRunningAttempt(entry.entryId)) this.#startOver(entry)
    else this.#markDone(entry)
  }

  /** Updates the profiles of threads in the background. No entry waits for them. */
  refreshSummaries(): void {
    if (this.#summaryRefresh || !this.#options.mayRun()) return
    const run = this.#pipelineController.signal
    const gained = this.#pendingSummaries
    this.#pendingSummaries = new Map()
    const refresh = this.#runWithPolicy(run, async (options) => {
      const { count, outdatedIds: outdated } = await refreshThreadProfiles(gained, options)
      if (outdated.length > 0) await refreshThreadProfiles(new Map(outdated.map((id) => [id, new Set()])), options)
      return count
    })
    this.#summaryRefresh = refresh
      .catch((error) => {
        if (!run.aborted) log.warn('Thread summary refresh paused', getAiErrorDiagnostics(error))
        return 0
      })
      .then((count) => {
        if (run.aborted) return
        this.#summaryRefresh = null
        if (this.#pendingSummaries.size > 0) this.refreshSummaries()
        else if (count > 0) notifyAnalysisCompleted()
      })
  }

  #find(entryId: string): AnalysisPipelineEntry | undefined {
    return this.#pipeline.find((entry) => entry.entryId === entryId)
  }
}

const isOpen = ({ phase }: AnalysisPipelineEntry) => phase !== 'done'

const toPipelineEntry = ({ entryId, entryDate }: { entryId: string; entryDate: DayKey }): AnalysisPipelineEntry => ({
  entryId,
  entryDate,
  phase: 'waiting',
  hasFailed: false,
  checkpoint: null,
  controller: null,
  inputChanges: 0,
  startedAt: 0,
})
