/**
 * Decides when finished entries are analysed, and tells the windows where each day stands. The queue does the work; what
 * refines a finished analysis runs beside it.
 */

import type { AiWorkConfig } from '#config/environment.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { refreshModelRegistry } from '#services/ai/model-registry.ts'
import type { AnalysisPauseReason, EntrySchedulingStatus } from '#shared/analysis.ts'
import type { DayKey } from '#shared/day-key.ts'
import { aiAccessToken, canReachAI, mayAskAI } from '../ai/service-access.ts'
import { aiWorkCoordinator } from '../ai/work-coordinator.ts'
import { getAppState, onAppStateChanged } from '../app-state/app-state.ts'
import { isDatabaseInitialized } from '../db/connection.ts'
import { forgetAnalysisFailure } from '../db-ops/analysis-status.ts'
import { onFinishedEntriesArrived } from '../db-ops/change-notices.ts'
import {
  type EntrySchedulingInfo,
  getEntryDateById,
  getEntrySchedulingInfo,
  getEntrySchedulingInfos,
  getPendingAutoAnalysisEntries,
} from '../db-ops/entry-analysis.ts'
import { singleFlight } from '../single-flight.ts'
import { getSyncManager, onSyncCompleted } from '../sync/sync-manager.ts'
import { notifyAnalysisSchedulingChanged } from './analysis-notices.ts'
import { AnalysisQueue } from './analysis-queue.ts'
import { DerivedAnalysisQueue } from './derived-analysis-queue.ts'
import { MomentEmbeddingQueue } from './moment-embedding-queue.ts'
import { log } from './stages.ts'

/** What no event tells of: another device has had its hour for a day, or a sync left gaps that matter only to others. */
const INTERVAL_MS = 60_000

const UNAVAILABLE = 'Analysis is unavailable right now. Please try again when services are available.'

export class AnalysisManager {
  #userId: string | null = null
  #isRunning = false
  #subscriptions: (() => void)[] = []
  readonly #queue: AnalysisQueue
  readonly #embeddings: MomentEmbeddingQueue
  readonly #enrichments: DerivedAnalysisQueue
  readonly #images: DerivedAnalysisQueue

  constructor(config: AiWorkConfig) {
    this.#embeddings = new MomentEmbeddingQueue(config.tinfoilProxyUrl)
    this.#enrichments = new DerivedAnalysisQueue('enrichment', config)
    this.#images = new DerivedAnalysisQueue('image', config)
    this.#queue = new AnalysisQueue({
      accessToken: aiAccessToken,
      proxyUrl: config.tinfoilProxyUrl,
      mayRun: () => this.#mayRun,
      onExtracted: (entryId) => this.#embeddings.schedule(entryId),
    })
  }

  /** Takes over a user. Starts nothing. */
  async initialize(userId: string): Promise<void> {
    this.#userId = userId
    for (const queue of this.#derivedQueues) queue.initialize(userId)
    analysisRequestPolicy.setUser(userId) // where it was another's, this wakes all that has just heard of the new one
    notifyAnalysisSchedulingChanged()
    refreshModelRegistry().catch((error) => {
      log.warn('Model registry refresh failed on init', getAiErrorDiagnostics(error))
    })
  }

  get #derivedQueues() {
    return [this.#embeddings, this.#images, this.#enrichments]
  }

  get #mayRun(): boolean {
    return this.#isRunning && mayAskAI(this.#userId)
  }

  getUserId(): string | null {
    return this.#userId
  }

  getIsRunning(): boolean {
    return this.#isRunning
  }

  // ---- what wakes it

  start(): void {
    if (this.#isRunning) return
    this.#isRunning = true
    const followAvailability = () => {
      notifyAnalysisSchedulingChanged()
      if (this.#mayRun) void this.#admit()
      else this.#pause()
    }
    const timer = setInterval(() => void this.#admit(), INTERVAL_MS).unref()
    this.#subscriptions = [
      () => clearInterval(timer),
      onAppStateChanged(followAvailability),
      analysisRequestPolicy.onChanged(followAvailability),
      aiWorkCoordinator.onChanged(() => this.#queue.advance()),
      onFinishedEntriesArrived((entryIds) => this.scheduleFinishedEntries(entryIds)),
      onSyncCompleted(() => void this.#admit()),
    ]
    for (const queue of this.#derivedQueues) queue.start()
    void this.#admit()
  }

  /** What is under way is found again at the next start. */
  async stop(): Promise<void> {
    if (!this.#isRunning) return
    this.#isRunning = false
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    this.#subscriptions = []
    this.#embeddings.stop()
    await Promise.all([this.#queue.stop(), this.#images.stop(), this.#enrichments.stop()])
  }

  #pause() {
    if (this.#queue.hasWork) log.warn('Analysis paused; unfinished work remains pending')
    this.#queue.pause()
  }

  // ---- what is analysed

  /** However often it is asked for while one attempt runs, one more follows. */
  readonly #admit = singleFlight(async () => {
    try {
      await this.#beginWithWhatWaits()
    } catch (error) {
      log.warn('Analysis admission failed', getAiErrorDiagnostics(error))
    }
  })

  async #beginWithWhatWaits(): Promise<void> {
    const mayBegin = () => this.#mayRun && !this.#queue.isActive
    if (!mayBegin()) return
    const isSynced = (await getSyncManager()?.ensureSyncedBeforeAnalysis()) ?? true
    if (!isSynced) log.warn('Skipping AI analysis: initial sync did not complete')
    if (!isSynced || !mayBegin()) return
    this.#queue.refreshProfiles()
    const waiting = getPendingAutoAnalysisEntries()
    if (waiting.length > 0) this.#queue.begin(waiting)
  }

  scheduleFinishedEntry(entryId: string): { scheduled: boolean; queued: boolean } {
    return this.scheduleFinishedEntries([entryId])
  }

  /** `queued` says that other work comes first. */
  scheduleFinishedEntries(entryIds: string[]): { scheduled: boolean; queued: boolean } {
    const added = this.#mayRun ? this.#enqueue(entryIds) : []
    notifyAnalysisSchedulingChanged()
    if (added.length === 0) return { scheduled: false, queued: false }
    const queued = this.#queue.jobCount > 0 || added.some((entryId) => this.#queue.positionOf(entryId) > 0)
    if (this.#queue.isActive) this.#queue.advance()
    else void this.#admit()
    return { scheduled: true, queued }
  }

  /**
   * Answers which of them wait for their analysis. A queue that rests takes none: when it begins, it reads what waits then, after
   * a sync that may have brought what another device made of the day.
   */
  #enqueue(entryIds: string[]): string[] {
    const asked = new Set(entryIds)
    const waiting = getPendingAutoAnalysisEntries().filter(({ entryId }) => asked.has(entryId))
    const added = waiting.filter((entry) => !this.#queue.isActive || this.#queue.add(entry))
    return added.map(({ entryId }) => entryId)
  }

  /** The entry was reopened or deleted, with all that was made of it. */
  cancelEntry(entryId: string): { cancelled: boolean; wasRunning: boolean } {
    const { wasQueued, wasLinking } = this.#queue.remove(entryId)
    notifyAnalysisSchedulingChanged()
    if (wasQueued) log.info('Entry analysis cancelled')
    return { cancelled: wasQueued, wasRunning: wasLinking }
  }

  /** Keeps what is stored of the entry, and goes on from there. */
  retryEntry(entryId: string): { success: boolean; queued: boolean; error?: string } {
    const refuse = (error: string) => ({ success: false, queued: false, error })
    if (!this.#isRunning || !this.#userId) return refuse('Analysis is not ready yet. Please try again.')
    if (!canReachAI(this.#userId)) return refuse(UNAVAILABLE)
    const entryDate = getEntryDateById(entryId)
    const info = entryDate && getEntrySchedulingInfo(entryDate)
    if (!info || info.entryId !== entryId || !info.isFinished || info.analysisStatus !== 'failed') {
      return refuse('Only a failed analysis for a finished entry can be retried.')
    }
    forgetAnalysisFailure(entryId)
    this.#queue.expectFailure(entryId)
    if (analysisRequestPolicy.blocked) analysisRequestPolicy.resume()
    if ((this.#queue.phaseOf(entryId) ?? 'done') !== 'done') return { success: true, queued: true }
    const { scheduled, queued } = this.scheduleFinishedEntry(entryId)
    return scheduled ? { success: true, queued } : refuse('Could not queue this analysis. Please try again.')
  }

  /** Ends a pause of all background work. Where there is none, what runs goes on: people click twice. */
  retryPending(): void {
    if (analysisRequestPolicy.blocked) analysisRequestPolicy.resume()
    void this.#admit()
  }

  // ---- where it stands

  /** Of the queue. While there are any, leaving the program is worth a question. */
  getActiveJobCount(): number {
    return this.#queue.jobCount
  }

  /** What refines finished analyses. */
  getAuxiliaryJobCount(): number {
    return this.#images.getActiveJobCount() + this.#enrichments.getActiveJobCount()
  }

  hasScheduledAnalysisWork(): boolean {
    return this.#queue.hasWork
  }

  getPauseReason(): AnalysisPauseReason | null {
    const { appState, availabilityReason } = getAppState()
    if (appState === 'APP_LOCKED') return 'locked'
    if (appState === 'APP_UNLOCKED_NEEDS_REAUTH') return 'reauthentication'
    if (availabilityReason !== 'ok') return availabilityReason
    return analysisRequestPolicy.reason ?? (analysisRequestPolicy.rateLimited ? 'rate_limited' : null)
  }

  /** By the days as they were asked for, without blanks around them. Also offline, when nobody has been taken over yet. */
  getEntrySchedulingStatuses(dayKeys: unknown[]): Record<DayKey, EntrySchedulingStatus> {
    const days = dayKeys.flatMap((day) => (typeof day === 'string' && day.trim()) || [])
    if (!isDatabaseInitialized()) return Object.fromEntries(days.map((day) => [day, { kind: 'no_entry' }]))
    const infoOf = getEntrySchedulingInfos(days)
    const pauseReason = this.getPauseReason()
    return Object.fromEntries(days.map((day) => [day, this.#statusOf(infoOf(day), pauseReason)]))
  }

  #statusOf(info: EntrySchedulingInfo, pauseReason: AnalysisPauseReason | null): EntrySchedulingStatus {
    const { entryId, isFinished, analysisStatus, pendingCountBefore } = info
    if (!entryId) return { kind: 'no_entry' }
    if (isFinished && analysisStatus !== 'done' && pauseReason) return { kind: 'unavailable', reason: pauseReason }
    const phase = this.#queue.phaseOf(entryId)
    if (phase === 'extracting' || phase === 'linking') return { kind: 'running' }
    if (phase === 'waiting' || phase === 'ready') return { kind: 'queued', position: this.#queue.positionOf(entryId) }
    if (analysisStatus === 'done' || analysisStatus === 'failed' || analysisStatus === 'running') {
      return { kind: analysisStatus }
    }
    const { availabilityReason } = getAppState()
    if (availabilityReason !== 'ok') return { kind: 'unavailable', reason: availabilityReason }
    return isFinished ? { kind: 'queued', position: pendingCountBefore } : { kind: 'unfinished', entryId }
  }
}

let manager: AnalysisManager | null = null

export function initAnalysisManager(config: AiWorkConfig): AnalysisManager {
  void shutdownAnalysisManager()
  manager = new AnalysisManager(config)
  return manager
}

export const getAnalysisManager = () => manager

export async function shutdownAnalysisManager(): Promise<void> {
  const stopping = manager
  manager = null
  await stopping?.stop()
}
