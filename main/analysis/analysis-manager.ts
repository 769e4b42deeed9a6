/**
 * Decides when finished entries are analysed, and tells the windows how far the analysis of each day is.
 * `AnalysisQueue` does the work. Three other queues refine its results in the background: they compute search vectors,
 * add details such as quotes to moments, and find the moment that each image belongs to.
 */

import type { AnalysisConfig } from '#config/environment.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { refreshModelRegistry } from '#services/ai/model-registry.ts'
import type { AnalysisPauseReason, EntrySchedulingStatus } from '#shared/analysis.ts'
import type { DayKey } from '#shared/day-key.ts'
import { getAiAccessToken, isAiAvailable, isAiAvailableForBackgroundWork } from '../ai/service-access.ts'
import { aiWorkCoordinator } from '../ai/work-coordinator.ts'
import { getAppState, onAppStateChanged } from '../app-state/app-state.ts'
import { coalesceCalls } from '../coalesce-calls.ts'
import { isDatabaseInitialized } from '../db/connection.ts'
import { resetFailedAnalysis } from '../db-ops/analysis-status.ts'
import { onFinishedEntriesArrived } from '../db-ops/change-notices.ts'
import {
  createSchedulingInfoLookup,
  type EntrySchedulingInfo,
  getEntryDateById,
  getEntrySchedulingInfo,
  getPendingAutoAnalysisEntries,
} from '../db-ops/entry-analysis.ts'
import { getSyncManager, onSyncCompleted } from '../sync/sync-manager.ts'
import { notifyAnalysisSchedulingChanged } from './analysis-notices.ts'
import { AnalysisQueue } from './analysis-queue.ts'
import { DerivedAnalysisQueue } from './derived-analysis-queue.ts'
import { MomentEmbeddingQueue } from './moment-embedding-queue.ts'
import { log } from './stages.ts'

/**
 * How often to look for entries that wait for their analysis. This is needed because there is no event when another
 * device's reservation of a day ends, or when an incomplete sync has pulled enough for the analysis.
 */
const CHECK_INTERVAL_MS = 60_000

const UNAVAILABLE_MESSAGE = 'Analysis is unavailable right now. Please try again when services are available.'

export class AnalysisManager {
  #userId: string | null = null
  #isRunning = false
  #subscriptions: (() => void)[] = []
  readonly #analysisQueue: AnalysisQueue
  readonly #momentEmbeddingQueue: MomentEmbeddingQueue
  readonly #momentEnrichmentQueue: DerivedAnalysisQueue
  readonly #imageAnalysisQueue: DerivedAnalysisQueue

  constructor(config: AnalysisConfig) {
    this.#momentEmbeddingQueue = new MomentEmbeddingQueue(config.tinfoilProxyUrl)
    this.#momentEnrichmentQueue = new DerivedAnalysisQueue('enrichment', config)
    this.#imageAnalysisQueue = new DerivedAnalysisQueue('image', config)
    this.#analysisQueue = new AnalysisQueue({
      accessToken: getAiAccessToken,
      proxyUrl: config.tinfoilProxyUrl,
      mayRun: () => this.#mayRun,
      onExtracted: (entryId) => this.#momentEmbeddingQueue.schedule(entryId),
    })
  }

  /** Sets the user whose journal is analysed. Call `start` to begin. */
  async initialize(userId: string): Promise<void> {
    this.#userId = userId
    for (const queue of this.#refiningQueues) queue.initialize(userId)
    // Call this last: after a change of user it restarts the queues, which must already know the new user.
    analysisRequestPolicy.setUser(userId)
    notifyAnalysisSchedulingChanged()
    refreshModelRegistry().catch((error) => {
      log.warn('Model registry refresh failed on init', getAiErrorDiagnostics(error))
    })
  }

  get #refiningQueues() {
    return [this.#momentEmbeddingQueue, this.#imageAnalysisQueue, this.#momentEnrichmentQueue]
  }

  get #mayRun(): boolean {
    return this.#isRunning && isAiAvailableForBackgroundWork(this.#userId)
  }

  getUserId(): string | null {
    return this.#userId
  }

  getIsRunning(): boolean {
    return this.#isRunning
  }

  // ---- starting and stopping

  start(): void {
    if (this.#isRunning) return
    this.#isRunning = true
    const timer = setInterval(() => void this.#requestAiAnalysisStart(), CHECK_INTERVAL_MS).unref()
    this.#subscriptions = [
      () => clearInterval(timer),
      onAppStateChanged(() => this.#startOrPause()),
      analysisRequestPolicy.onChanged(() => this.#startOrPause()),
      aiWorkCoordinator.onChanged(() => this.#analysisQueue.scheduleTick()),
      onFinishedEntriesArrived((entryIds) => this.scheduleFinishedEntries(entryIds)),
      onSyncCompleted(() => void this.#requestAiAnalysisStart()),
    ]
    for (const queue of this.#refiningQueues) queue.start()
    void this.#requestAiAnalysisStart()
  }

  /** Leaves running analyses marked as running. The next start finds and continues them. */
  async stop(): Promise<void> {
    if (!this.#isRunning) return
    this.#isRunning = false
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    this.#subscriptions = []
    this.#momentEmbeddingQueue.stop()
    await Promise.all([this.#analysisQueue.stop(), this.#imageAnalysisQueue.stop(), this.#momentEnrichmentQueue.stop()])
  }

  #startOrPause() {
    notifyAnalysisSchedulingChanged()
    if (this.#mayRun) void this.#requestAiAnalysisStart()
    else this.#pauseAnalysisQueue()
  }

  #pauseAnalysisQueue() {
    if (this.#analysisQueue.hasWork) log.warn('Analysis paused; unfinished work remains pending')
    this.#analysisQueue.pause()
  }

  /**
   * Starts the queue if entries are waiting. If this function is called while it is still running, it runs once more
   * afterwards.
   */
  readonly #requestAiAnalysisStart = coalesceCalls(async () => {
    try {
      await this.#maybeStartAiAnalysis()
    } catch (error) {
      log.warn('Analysis admission failed', getAiErrorDiagnostics(error))
    }
  })

  async #maybeStartAiAnalysis(): Promise<void> {
    if (!this.#canStartQueue) return
    const isSynced = (await getSyncManager()?.ensureSyncedBeforeAnalysis()) ?? true
    if (!isSynced) {
      log.warn('Skipping AI analysis: initial sync did not complete')
      return
    }
    if (!this.#canStartQueue) return // this may have changed during the sync
    this.#analysisQueue.refreshSummaries()
    const pendingEntries = getPendingAutoAnalysisEntries()
    if (pendingEntries.length > 0) this.#analysisQueue.start(pendingEntries)
  }

  get #canStartQueue(): boolean {
    return this.#mayRun && !this.#analysisQueue.isActive
  }

  // ---- scheduling, cancelling and retrying entries

  scheduleFinishedEntry(entryId: string): { scheduled: boolean; queued: boolean } {
    return this.scheduleFinishedEntries([entryId])
  }

  /**
   * Adds entries to the analysis queue after the user has finished them. `queued` is true if other entries come first.
   */
  scheduleFinishedEntries(entryIds: string[]): { scheduled: boolean; queued: boolean } {
    const scheduledIds = this.#mayRun ? this.#addToQueue(entryIds) : []
    notifyAnalysisSchedulingChanged()
    if (scheduledIds.length === 0) return { scheduled: false, queued: false }
    const isBehindOthers = scheduledIds.some((entryId) => this.#analysisQueue.getQueuePosition(entryId) > 0)
    const queued = this.#analysisQueue.jobCount > 0 || isBehindOthers
    if (this.#analysisQueue.isActive) this.#analysisQueue.scheduleTick()
    else void this.#requestAiAnalysisStart()
    return { scheduled: true, queued }
  }

  /** Returns the ids of the entries that will now be analysed. */
  #addToQueue(entryIds: string[]): string[] {
    const requestedIds = new Set(entryIds)
    const pendingEntries = getPendingAutoAnalysisEntries().filter(({ entryId }) => requestedIds.has(entryId))
    const scheduledIds: string[] = []
    for (const entry of pendingEntries) {
      // Add entries only to an active queue. An inactive queue reads all pending entries itself when it starts. Before
      // that, it waits for a sync, which may pull another device's analysis of the same day.
      const isScheduled = !this.#analysisQueue.isActive || this.#analysisQueue.add(entry)
      if (isScheduled) scheduledIds.push(entry.entryId)
    }
    return scheduledIds
  }

  /** Stops the analysis of an entry that was reopened or deleted. The caller has already deleted the results. */
  cancelEntry(entryId: string): { cancelled: boolean; wasRunning: boolean } {
    const { wasQueued, wasLinking } = this.#analysisQueue.remove(entryId)
    notifyAnalysisSchedulingChanged()
    if (wasQueued) log.info('Entry analysis cancelled')
    return { cancelled: wasQueued, wasRunning: wasLinking }
  }

  /** Analyses a failed entry again. Results that were already stored are kept. */
  retryEntry(entryId: string): { success: boolean; queued: boolean; error?: string } {
    const failure = (error: string) => ({ success: false, queued: false, error })
    if (!this.#isRunning || !this.#userId) return failure('Analysis is not ready yet. Please try again.')
    if (!isAiAvailable(this.#userId)) return failure(UNAVAILABLE_MESSAGE)
    if (!hasFailedAnalysis(entryId)) return failure('Only a failed analysis for a finished entry can be retried.')
    resetFailedAnalysis(entryId)
    this.#analysisQueue.addRetriedEntry(entryId)
    if (analysisRequestPolicy.blocked) analysisRequestPolicy.resume()
    const phase = this.#analysisQueue.getPhase(entryId)
    const isAlreadyQueued = phase !== null && phase !== 'done'
    if (isAlreadyQueued) return { success: true, queued: true }
    const { scheduled, queued } = this.scheduleFinishedEntry(entryId)
    return scheduled ? { success: true, queued } : failure('Could not queue this analysis. Please try again.')
  }

  /**
   * Called when the user clicks "Try again". `resume` aborts running requests, so it is only called while the AI work
   * is paused. A second click then doesn't abort the requests that the first one has started.
   */
  retryPending(): void {
    if (analysisRequestPolicy.blocked) analysisRequestPolicy.resume()
    void this.#requestAiAnalysisStart()
  }

  // ---- status

  /** Number of running jobs of the queue. If there are any, the user is asked before the program quits. */
  getActiveJobCount(): number {
    return this.#analysisQueue.jobCount
  }

  getAuxiliaryJobCount(): number {
    return this.#imageAnalysisQueue.getActiveJobCount() + this.#momentEnrichmentQueue.getActiveJobCount()
  }

  hasScheduledAnalysisWork(): boolean {
    return this.#analysisQueue.hasWork
  }

  getPauseReason(): AnalysisPauseReason | null {
    const { appState, availabilityReason } = getAppState()
    if (appState === 'APP_LOCKED') return 'locked'
    if (appState === 'APP_UNLOCKED_NEEDS_REAUTH') return 'reauthentication'
    if (availabilityReason !== 'ok') return availabilityReason
    return analysisRequestPolicy.reason ?? (analysisRequestPolicy.rateLimited ? 'rate_limited' : null)
  }

  /**
   * Returns the analysis status of each day. Spaces around a day key are removed. This also works before `initialize`
   * was called, for example when the program was started offline.
   */
  getEntrySchedulingStatuses(dayKeys: unknown[]): Record<DayKey, EntrySchedulingStatus> {
    const texts = dayKeys.filter((day) => typeof day === 'string')
    const days = texts.map((day) => day.trim()).filter((day) => day !== '')
    if (!isDatabaseInitialized()) return Object.fromEntries(days.map((day) => [day, { kind: 'no_entry' }]))
    const getInfo = createSchedulingInfoLookup(days)
    const pauseReason = this.getPauseReason()
    return Object.fromEntries(days.map((day) => [day, this.#toSchedulingStatus(getInfo(day), pauseReason)]))
  }

  #toSchedulingStatus(info: EntrySchedulingInfo, pauseReason: AnalysisPauseReason | null): EntrySchedulingStatus {
    const { entryId, isFinished, analysisStatus, pendingCountBefore } = info
    if (!entryId) return { kind: 'no_entry' }
    if (isFinished && analysisStatus !== 'done' && pauseReason) return { kind: 'unavailable', reason: pauseReason }
    const queueStatus = this.#getQueueStatus(entryId)
    if (queueStatus) return queueStatus
    if (analysisStatus === 'done' || analysisStatus === 'failed' || analysisStatus === 'running') {
      return { kind: analysisStatus }
    }
    const { availabilityReason } = getAppState()
    if (availabilityReason !== 'ok') return { kind: 'unavailable', reason: availabilityReason }
    return isFinished ? { kind: 'queued', position: pendingCountBefore } : { kind: 'unfinished', entryId }
  }

  #getQueueStatus(entryId: string): EntrySchedulingStatus | null {
    const phase = this.#analysisQueue.getPhase(entryId)
    if (phase === null || phase === 'done') return null
    if (phase === 'extracting' || phase === 'linking') return { kind: 'running' }
    return { kind: 'queued', position: this.#analysisQueue.getQueuePosition(entryId) }
  }
}

function hasFailedAnalysis(entryId: string): boolean {
  const entryDate = getEntryDateById(entryId)
  const info = entryDate && getEntrySchedulingInfo(entryDate)
  if (!info || info.entryId !== entryId) return false
  return info.isFinished && info.analysisStatus === 'failed'
}

let manager: AnalysisManager | null = null

export function initAnalysisManager(config: AnalysisConfig): AnalysisManager {
  void shutdownAnalysisManager()
  manager = new AnalysisManager(config)
  return manager
}

export const getAnalysisManager = () => manager

export async function shutdownAnalysisManager(): Promise<void> {
  const oldManager = manager
  manager = null
  await oldManager?.stop()
}
