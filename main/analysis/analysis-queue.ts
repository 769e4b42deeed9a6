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
import { pluralize } from '#shared/pluralize.ts'
import { aiWorkCoordinator } from '../ai/work-coordinator.ts'
import { AnalysisInputChangedError } from '../db-ops/analysis-input-changed.ts'
import {
  findRunningAttemptId,
  markAnalysesIdle,
  markAnalysisFailed,
  markAnalysisRunning,
} from '../db-ops/analysis-status.ts'
import { getEntryById } from '../db-ops/entries.ts'
import type { AnalysisEntry } from '../db-ops/entry-analysis.ts'
import { isReservedForOtherDevice } from '../db-ops/other-device-reservations.ts'
import {
  type AnalysisCheckpoint,
  completeAnalysisIfNoMomentWaits,
  readAnalysisCheckpoint,
} from '../db-ops/staged-analysis.ts'
import { getAnalysisThreadContext } from '../db-ops/thread-catalog.ts'
import { type BatchEvents, resolveAnalysisBatch } from './analysis-batch.ts'
import { notifyAnalysisCompleted, notifyAnalysisSchedulingChanged } from './analysis-notices.ts'
import { type AnalysisPhase, AnalysisPipeline, type AnalysisPipelineEntry, isPending } from './analysis-pipeline.ts'
import { extractAndSaveMoments } from './moment-extraction.ts'
import { prepareMomentsInWorker } from './moment-preparation.ts'
import { ProblemEntries } from './problem-entries.ts'
import { AnalysisStageError, formatHumanDuration, log, type StageName, type StageOptions } from './stages.ts'
import { cacheCatalogTokens } from './thread-catalog-tokens.ts'
import { DISCOVERY_WAIT_MS, selectDiscoveryBatch } from './thread-discovery.ts'
import { ThreadProfileRefresher } from './thread-profile-refresher.ts'

const MAX_ENTRY_EXTRACTIONS = 10
/** An entry counts as failed after this many results that couldn't be stored because the journal had changed. */
const MAX_INPUT_CHANGES = 3
/**
 * After this many failures in a row at the same stage, the service is probably the cause, so all background AI work is
 * paused.
 */
const MAX_FAILURES_IN_A_ROW = 3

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
  readonly #profileRefresher: ThreadProfileRefresher
  readonly #problemEntries = new ProblemEntries()
  readonly #failuresInARow = new Map<StageName, number>()
  #pipeline = new AnalysisPipeline()
  #isActive = false
  #analysisQueueStartedAt = 0
  #tickRunning = false
  #tickRequested = false
  /** The batch that is being linked to threads. `controller` aborts this work, and `ended` resolves at its end. */
  #runningBatch: { controller: AbortController; ended: Promise<void> } | null = null
  #discoveryTimer: NodeJS.Timeout | undefined

  constructor(options: AnalysisQueueOptions) {
    this.#options = options
    this.#profileRefresher = new ThreadProfileRefresher(options)
  }

  // ---- status

  get isActive(): boolean {
    return this.#isActive
  }

  get jobCount(): number {
    const extractions = this.#pipeline.entries.filter(({ controller }) => controller)
    return extractions.length + (this.#runningBatch ? 1 : 0)
  }

  get hasWork(): boolean {
    return this.#isActive || !this.#isEverythingDone
  }

  get #isEverythingDone(): boolean {
    return this.#pipeline.pendingEntries.length === 0 && this.jobCount === 0
  }

  getPhase(entryId: string): AnalysisPhase | null {
    return this.#pipeline.find(entryId)?.phase ?? null
  }

  /** Returns the entry's position in the queue. The first entry that isn't done has the position 0. */
  getQueuePosition(entryId: string): number {
    return this.#pipeline.getQueuePosition(entryId)
  }

  // ---- adding and removing entries

  /** Analyses these entries, which must be sorted by day. */
  start(entries: AnalysisEntry[]): void {
    // Set the pipeline first: `#setAiAnalysisActive` may already start the first extractions.
    this.#pipeline = new AnalysisPipeline(entries)
    this.#analysisQueueStartedAt = Date.now()
    this.#failuresInARow.clear()
    log.info(`Analyzing ${entries.length} ${pluralize(entries.length, 'entry', 'entries')}`)
    this.#setAiAnalysisActive(true)
    notifyAnalysisSchedulingChanged()
    this.scheduleTick()
  }

  /** Returns false if the entry is already waiting or being analysed. Call `scheduleTick` to start the analysis. */
  add(entry: AnalysisEntry): boolean {
    return this.#pipeline.add(entry)
  }

  /** Call this before a failed entry is analysed again. */
  addRetriedEntry(entryId: string): void {
    this.#problemEntries.addRetried(entryId)
  }

  /** Removes an entry that was reopened or deleted, and aborts its requests. */
  remove(entryId: string): { wasQueued: boolean; wasLinking: boolean } {
    this.#problemEntries.remove(entryId)
    const entry = this.#pipeline.find(entryId)
    if (!entry) return { wasQueued: false, wasLinking: false }
    this.#pipeline.remove(entry)
    const wasLinking = entry.phase === 'linking'
    entry.controller?.abort()
    if (wasLinking) this.#runningBatch?.controller.abort()
    if (this.#isActive && this.#isEverythingDone) {
      this.#setAiAnalysisActive(false)
      notifyAnalysisCompleted()
    } else this.scheduleTick()
    return { wasQueued: isPending(entry), wasLinking }
  }

  // ---- stopping

  /** Stops all work, and marks the running analyses as idle. The next start continues them. */
  pause(): void {
    this.#setAiAnalysisActive(false)
    if (analysisRequestPolicy.blocked) {
      // The service has failed, and the text of one of the running entries may be the cause.
      const runningEntries = this.#pipeline.getEntriesInPhase('extracting', 'linking')
      this.#problemEntries.addInterrupted(runningEntries.map(({ entryId }) => entryId))
    }
    const pendingIds = this.#pipeline.pendingEntries.map(({ entryId }) => entryId)
    this.#clearPipeline()
    try {
      if (pendingIds.length > 0) markAnalysesIdle(pendingIds)
    } catch (error) {
      log.warn('Could not persist interrupted analysis state', getAiErrorDiagnostics(error))
    }
  }

  /** Stops all work, but leaves the analyses marked as running. The next start finds and continues them. */
  async stop(): Promise<void> {
    const batchEnded = this.#runningBatch?.ended
    this.#clearPipeline()
    this.#setAiAnalysisActive(false)
    await batchEnded
  }

  #clearPipeline(): void {
    const extractions = this.#pipeline.entries.map(({ controller }) => controller)
    const controllers = [this.#runningBatch?.controller, ...extractions]
    this.#pipeline = new AnalysisPipeline()
    this.#runningBatch = null
    clearTimeout(this.#discoveryTimer)
    this.#profileRefresher.stop()
    for (const controller of controllers) controller?.abort(new Error('Analysis interrupted'))
    notifyAnalysisSchedulingChanged()
  }

  #setAiAnalysisActive(isActive: boolean) {
    this.#isActive = isActive
    aiWorkCoordinator.setAnalysisDemand(isActive)
    if (!isActive) aiWorkCoordinator.releaseAnalysis()
  }

  // ---- scheduling

  /** Starts all work that can start now. If this is called while it is running, it runs once more afterwards. */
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
    // While a chapter is being written, the analysis has to wait. The next tick starts when the chapter is done.
    if (!aiWorkCoordinator.tryAcquireAnalysis()) return
    if (this.#isEverythingDone) return this.#completeAnalysisQueue()
    this.#startNextExtractions()
    this.#startNextBatch()
  }

  #startNextExtractions() {
    const startableEntries = this.#problemEntries.selectStartable(this.#pipeline.pendingEntries)
    for (const entry of startableEntries.filter(({ phase }) => phase === 'waiting')) {
      if (this.#extractionCount >= MAX_ENTRY_EXTRACTIONS || !this.#isActive) return
      void this.#startExtraction(entry)
    }
  }

  get #extractionCount(): number {
    return this.#pipeline.getEntriesInPhase('extracting').length
  }

  #startNextBatch() {
    clearTimeout(this.#discoveryTimer)
    if (this.#runningBatch) return
    const checkpoints = this.#pipeline.getEntriesInPhase('ready').flatMap(({ checkpoint }) => checkpoint ?? [])
    if (checkpoints.length === 0) return
    const batch = selectDiscoveryBatch(checkpoints, getAnalysisThreadContext(), this.#extractionCount > 0)
    if (batch.length > 0) this.#startDiscovery(batch)
    else this.#waitForMoreEntries(checkpoints)
  }

  /**
   * Gives other entries time to join the batch of these entries. The batch starts at the latest when one of its entries
   * has waited for `DISCOVERY_WAIT_MS`.
   */
  #waitForMoreEntries(checkpoints: AnalysisCheckpoint[]) {
    const firstReadyAt = Math.min(...checkpoints.map(({ readyAt }) => readyAt))
    const waitMs = firstReadyAt + DISCOVERY_WAIT_MS - Date.now()
    this.#discoveryTimer = setTimeout(() => this.scheduleTick(), Math.max(0, waitMs))
  }

  #completeAnalysisQueue() {
    const entryCount = this.#pipeline.entries.length
    const failedCount = this.#pipeline.entries.filter(({ hasFailed }) => hasFailed).length
    const duration = formatHumanDuration(Date.now() - this.#analysisQueueStartedAt)
    log.info(`Analysis complete · ${entryCount - failedCount} succeeded · ${failedCount} failed · ${duration}`)
    this.#setAiAnalysisActive(false)
    notifyAnalysisSchedulingChanged()
    notifyAnalysisCompleted()
  }

  // ---- extracting the moments of an entry

  /** Errors are handled here, so the promise never rejects. */
  async #startExtraction(entry: AnalysisPipelineEntry): Promise<void> {
    const controller = new AbortController()
    entry.phase = 'extracting'
    entry.controller = controller
    entry.startedAt = Date.now()
    notifyAnalysisSchedulingChanged()
    try {
      const checkpoint = await this.#prepareCheckpoint(entry.entryId, controller.signal)
      controller.signal.throwIfAborted()
      if (checkpoint) this.#markReady(entry, checkpoint)
      else this.#markDone(entry)
    } catch (error) {
      const wasRemoved = controller.signal.aborted || !this.#pipeline.entries.includes(entry)
      if (!wasRemoved) this.#handleFailure(entry, error)
    } finally {
      entry.controller = null
      notifyAnalysisSchedulingChanged()
      this.scheduleTick()
    }
  }

  /**
   * Returns the moments of an entry that still need threads. They are extracted first, unless an earlier run has done
   * this. Returns null if there is nothing left to do.
   */
  async #prepareCheckpoint(entryId: string, signal: AbortSignal): Promise<AnalysisCheckpoint | null> {
    await nextTurn() // let the event loop run between entries, because resuming one is synchronous work
    signal.throwIfAborted()
    await cacheCatalogTokens()
    signal.throwIfAborted()
    if (isReservedForOtherDevice(entryId) || completeAnalysisIfNoMomentWaits(entryId)) return null
    markAnalysisRunning(entryId)
    return readAnalysisCheckpoint(entryId) ?? this.#extractMoments(entryId, signal)
  }

  /**
   * Returns null if the entry contains no moments, if it was reopened or deleted, or if another device has analysed it.
   */
  async #extractMoments(entryId: string, signal: AbortSignal): Promise<AnalysisCheckpoint | null> {
    const attemptId = findRunningAttemptId(entryId)
    const storedEntry = getEntryById(entryId)
    if (!attemptId || !storedEntry?.content) return null
    const entry = { entryId, entryDate: storedEntry.entry_date, content: storedEntry.content, attemptId }
    const { checkpoint } = await this.#runAsBackgroundWork(
      signal,
      (options) => extractAndSaveMoments(entry, options, prepareMomentsInWorker),
      this.#problemEntries.shouldIsolateFailure(entryId),
    )
    this.#failuresInARow.delete('Extract moments')
    return checkpoint
  }

  /** Runs requests as background work, which is aborted when `analysisRequestPolicy` pauses it. */
  #runAsBackgroundWork<Result>(
    signal: AbortSignal,
    sendRequests: (options: StageOptions) => Promise<Result>,
    isolatesFailure: boolean,
  ): Promise<Result> {
    const { accessToken, proxyUrl } = this.#options
    return analysisRequestPolicy.run(
      signal,
      (requestSignal) => sendRequests({ accessToken, proxyUrl, signal: requestSignal }),
      { isolateFailure: isolatesFailure },
    )
  }

  // ---- linking a batch of entries to threads

  #startDiscovery(batch: AnalysisCheckpoint[]) {
    const controller = new AbortController()
    this.#runningBatch = { controller, ended: this.#linkBatch(batch, controller) }
  }

  /** Errors are handled here, so the promise never rejects. */
  async #linkBatch(batch: AnalysisCheckpoint[], controller: AbortController): Promise<void> {
    for (const { entryId } of batch) {
      const entry = this.#pipeline.find(entryId)
      if (entry) entry.phase = 'linking'
    }
    try {
      await this.#runAsBackgroundWork(
        controller.signal,
        (options) => resolveAnalysisBatch(batch, options, this.#batchEvents),
        batch.every(({ entryId }) => this.#problemEntries.shouldIsolateFailure(entryId)),
      )
    } catch (error) {
      // The signal is aborted if an entry of the batch was reopened or deleted, or if the pipeline was cleared.
      if (!controller.signal.aborted) log.warn('Analysis batch ended early', getAiErrorDiagnostics(error))
    }
    const wasPipelineCleared = this.#runningBatch?.controller !== controller
    if (!wasPipelineCleared) this.#finishBatch()
  }

  readonly #batchEvents: BatchEvents = {
    onStored: (entryIds, { momentIdsByThread }) => {
      for (const entryId of entryIds) {
        const entry = this.#pipeline.find(entryId)
        if (entry) entry.inputChanges = 0
      }
      this.#profileRefresher.addLinkedMoments(momentIdsByThread)
    },
    onLinked: () => {
      this.#failuresInARow.delete('Link threads')
      this.#problemEntries.noteSuccess()
    },
    onFailed: (entryId, error) => {
      const entry = this.#pipeline.find(entryId)
      if (entry) this.#handleFailure(entry, error)
    },
  }

  #finishBatch() {
    for (const entry of this.#pipeline.getEntriesInPhase('linking')) this.#continueAfterBatch(entry)
    this.#runningBatch = null
    this.refreshSummaries()
    notifyAnalysisSchedulingChanged()
    this.scheduleTick()
  }

  #continueAfterBatch(entry: AnalysisPipelineEntry) {
    const checkpoint = readAnalysisCheckpoint(entry.entryId)
    if (checkpoint) {
      // The batch didn't include all moments of the entry. The others go into a later batch.
      entry.phase = 'ready'
      entry.checkpoint = checkpoint
    } else if (findRunningAttemptId(entry.entryId)) this.#startOver(entry)
    else this.#markDone(entry)
  }

  /** Updates the profiles of threads in the background. No entry waits for them. */
  refreshSummaries(): void {
    this.#profileRefresher.refreshSummaries()
  }

  // ---- results of an entry

  #markReady(entry: AnalysisPipelineEntry, checkpoint: AnalysisCheckpoint) {
    entry.phase = 'ready'
    entry.checkpoint = checkpoint
    this.#options.onExtracted(entry.entryId)
  }

  #markDone(entry: AnalysisPipelineEntry) {
    entry.phase = 'done'
    this.#problemEntries.remove(entry.entryId)
    this.#logEntryCompleted(entry)
    entry.checkpoint = null // free the memory: a queue can contain years of entries
  }

  /**
   * Analyses the entry again with its current text. If the entry was reopened or deleted, it is removed from the queue
   * instead.
   */
  #startOver(entry: AnalysisPipelineEntry) {
    const isFinished = getEntryById(entry.entryId)?.is_finished
    if (!isFinished) this.#pipeline.remove(entry)
    entry.phase = 'waiting'
  }

  /**
   * Handles an error that concerns a single entry. An outage of the service doesn't get here, because it pauses all
   * background AI work.
   */
  #handleFailure(entry: AnalysisPipelineEntry, error: unknown) {
    const hasInputChanged = error instanceof AnalysisInputChangedError
    if (hasInputChanged) entry.inputChanges++
    if (hasInputChanged && entry.inputChanges < MAX_INPUT_CHANGES) return this.#startOver(entry)

    const stage = error instanceof AnalysisStageError ? error.stage : 'Extract moments'
    entry.phase = 'done'
    entry.hasFailed = true
    const wasRetriedByUser = this.#problemEntries.removeFailed(entry.entryId)
    this.#logEntryFailed(entry, stage, error)
    markAnalysisFailed(entry.entryId, stage)
    if (!hasInputChanged && !wasRetriedByUser) this.#countFailure(stage)
  }

  #countFailure(stage: StageName) {
    const failureCount = (this.#failuresInARow.get(stage) ?? 0) + 1
    this.#failuresInARow.set(stage, failureCount)
    if (failureCount >= MAX_FAILURES_IN_A_ROW) analysisRequestPolicy.pause('service_unavailable')
  }

  #logEntryCompleted(entry: AnalysisPipelineEntry) {
    const momentCount = entry.checkpoint?.moments.length ?? 0
    const moments = `${momentCount} ${pluralize(momentCount, 'moment', 'moments')}`
    const duration = formatHumanDuration(Date.now() - entry.startedAt)
    log.info(`Entry ${this.#getEntryLabel(entry)} complete · ${moments} · ${duration}`)
  }

  #logEntryFailed(entry: AnalysisPipelineEntry, stage: StageName, error: unknown) {
    const message = `Entry ${this.#getEntryLabel(entry)} failed during ${stage}; it can be retried`
    log.error(message, getAiErrorDiagnostics(error))
  }

  #getEntryLabel(entry: AnalysisPipelineEntry): string {
    const { entries } = this.#pipeline
    return `${entries.indexOf(entry) + 1}/${entries.length}`
  }
}
