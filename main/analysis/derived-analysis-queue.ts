/**
 * Refines the results of the analysis in the background. One queue adds details such as quotes to moments, and another
 * one finds the moment and the threads that each image belongs to. Each queue runs one job at a time. No job starts
 * during a sync, but a running job may still store its result.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AnalysisConfig } from '#config/environment.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { FailingTexts } from '#services/ai/failing-texts.ts'
import { createLogger, type Logger } from '#services/logging/logger.ts'
import { getAiAccessToken, isAiAvailableForBackgroundWork } from '../ai/service-access.ts'
import { onAppStateChanged } from '../app-state/app-state.ts'
import { onDatabaseChanged } from '../db-ops/change-notices.ts'
import {
  applyEnrichment,
  applyImageAnalysis,
  type DerivedJob,
  type DerivedJobKind,
  findDerivedJob,
  getEnrichmentSource,
  getImageSource,
  markOlderResultsAsDone,
} from '../db-ops/derived-analysis-jobs.ts'
import { noteFailedImage } from '../db-ops/failed-images.ts'
import { getSyncManager, onSyncCompleted } from '../sync/sync-manager.ts'
import { notifyAnalysisCompleted, notifyAnalysisSchedulingChanged } from './analysis-notices.ts'
import { analyzeImage } from './image-matching.ts'
import { type DerivedJobOptions, enrichMoment } from './moment-enrichment.ts'

const CHECK_INTERVAL_MS = 30_000
const REQUEST_TIMEOUT_MS = 300_000
/**
 * How long a job waits after a failure that may be temporary. For example, another device may not have uploaded an
 * image yet.
 */
const DEFERRAL_MS = 60_000

interface JobOptions extends DerivedJobOptions {
  isolatesFailure: true | 'perhaps'
}

/** A result is only stored if the job's moment or image hasn't changed since the request was sent. */
type JobResult = 'stored' | 'source_changed' | 'source_missing'

async function enrichAndSaveMoment(momentId: string, options: JobOptions): Promise<JobResult> {
  const source = getEnrichmentSource(momentId)
  if (!source) return 'source_missing'
  const enrichment = await runAsBackgroundWork(options, (requestOptions) => enrichMoment(source, requestOptions))
  return applyEnrichment(source, enrichment) ? 'stored' : 'source_changed'
}

async function matchAndSaveImage(imageId: string, options: JobOptions): Promise<JobResult> {
  const source = getImageSource(imageId)
  if (!source) return 'source_missing'
  const match = await runAsBackgroundWork(options, (requestOptions) => analyzeImage(source, requestOptions))
  return applyImageAnalysis(source, match) ? 'stored' : 'source_changed'
}

/** Runs requests as background work, which is aborted when `analysisRequestPolicy` pauses it. */
function runAsBackgroundWork<Result>(
  { isolatesFailure, ...options }: JobOptions,
  sendRequests: (options: DerivedJobOptions) => Promise<Result>,
): Promise<Result> {
  return analysisRequestPolicy.run(options.signal, (signal) => sendRequests({ ...options, signal }), {
    isolateFailure: isolatesFailure,
  })
}

export class DerivedAnalysisQueue {
  readonly #kind: DerivedJobKind
  readonly #proxyUrl: string
  readonly #log: Logger
  #userId: string | null = null
  #isStarted = false
  #isScheduled = false
  #currentRun: { controller: AbortController; ended: Promise<void> } | null = null
  #checkTimer: NodeJS.Timeout | undefined
  #subscriptions: (() => void)[] = []
  /** When each postponed job can run again, in milliseconds since the Unix epoch. The keys are from `getJobKey`. */
  readonly #deferredUntil = new Map<string, number>()
  readonly #failingTexts = new FailingTexts()

  constructor(kind: DerivedJobKind, { tinfoilProxyUrl }: AnalysisConfig) {
    this.#kind = kind
    this.#proxyUrl = tinfoilProxyUrl
    this.#log = createLogger(kind === 'image' ? 'ImageAnalysis' : 'MomentEnrichment')
  }

  initialize(userId: string): void {
    if (userId !== this.#userId) {
      this.#currentRun?.controller.abort()
      this.#deferredUntil.clear()
    }
    this.#userId = userId
  }

  getActiveJobCount(): number {
    return this.#currentRun ? 1 : 0
  }

  start(): void {
    if (this.#isStarted) return
    this.#isStarted = true
    const scheduleOrAbort = () => {
      if (this.#canRun()) this.schedule()
      else this.#currentRun?.controller.abort()
    }
    this.#subscriptions = [
      analysisRequestPolicy.onChanged(scheduleOrAbort),
      onAppStateChanged(scheduleOrAbort),
      onDatabaseChanged(() => this.schedule()),
      onSyncCompleted(() => this.schedule()),
    ]
    this.#checkTimer = setInterval(() => this.schedule(), CHECK_INTERVAL_MS).unref()
    this.schedule()
  }

  async stop(): Promise<void> {
    this.#isStarted = false
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    this.#subscriptions = []
    clearInterval(this.#checkTimer)
    this.#currentRun?.controller.abort()
    await this.#currentRun?.ended
    this.#userId = null
    this.#deferredUntil.clear()
  }

  /**
   * Starts a run if a job is due. This is called after every save, so calls are combined, and usually nothing is due.
   */
  schedule(): void {
    if (this.#isScheduled || this.#currentRun || !this.#canStartJob()) return
    this.#isScheduled = true
    queueMicrotask(() => {
      this.#isScheduled = false
      if (this.#currentRun || !this.#canStartJob() || !this.#findDueJob()) return
      const controller = new AbortController()
      this.#currentRun = { controller, ended: this.#runDueJobs(controller.signal) }
      notifyAnalysisSchedulingChanged()
    })
  }

  async #runDueJobs(signal: AbortSignal): Promise<void> {
    try {
      await markOlderResultsAsDone(this.#kind)
      for (let job = this.#findNextJob(signal); job; job = this.#findNextJob(signal)) {
        await this.#runJob(job, signal)
        // Let the event loop run after every job, so that many quick failures can't block the window.
        await nextTurn()
      }
    } catch (error) {
      if (!signal.aborted) this.#log.warn('Derived analysis scheduler deferred', getAiErrorDiagnostics(error))
    } finally {
      this.#currentRun = null
      notifyAnalysisSchedulingChanged()
      // Chapters wait until the images of their month have been matched, so some may be ready to be written now.
      if (this.#kind === 'image' && !signal.aborted) notifyAnalysisCompleted()
    }
  }

  #findNextJob(signal: AbortSignal): DerivedJob | null {
    return !signal.aborted && this.#canStartJob() ? this.#findDueJob() : null
  }

  #findDueJob(): DerivedJob | null {
    const now = Date.now()
    return findDerivedJob(this.#kind, (job) => (this.#deferredUntil.get(getJobKey(job)) ?? 0) <= now)
  }

  async #runJob(job: DerivedJob, signal: AbortSignal): Promise<void> {
    const runJob = this.#kind === 'image' ? matchAndSaveImage : enrichAndSaveMoment
    const isolatesFailure = this.#failingTexts.getFailureIsolation(getJobKey(job))
    const options = { accessToken: getAiAccessToken, proxyUrl: this.#proxyUrl, timeout: REQUEST_TIMEOUT_MS, signal }
    try {
      const result = await runJob(job.id, { ...options, isolatesFailure })
      if (result === 'stored') this.#deferredUntil.delete(getJobKey(job))
      else this.#deferUnstoredJob(job, result)
    } catch (error) {
      if (!signal.aborted) this.#deferFailedJob(job, error)
    }
  }

  /**
   * Postpones a job whose result wasn't stored. Without a delay, the same job could be started again and again. Only
   * the first retry after a change of the moment or image has no delay.
   */
  #deferUnstoredJob(job: DerivedJob, result: JobResult) {
    const wasDeferredBefore = this.#deferredUntil.has(getJobKey(job))
    const canRetryAtOnce = result === 'source_changed' && !wasDeferredBefore
    this.#defer(job, canRetryAtOnce ? 0 : DEFERRAL_MS)
  }

  #deferFailedJob(job: DerivedJob, error: unknown) {
    // `waitMs` is infinite if the model's response can't be used. The job then waits until its source changes or the
    // program restarts.
    const waitMs = this.#failingTexts.recordFailure(error, getJobKey(job))
    this.#defer(job, Math.max(waitMs, DEFERRAL_MS))
    if (this.#kind === 'image' && waitMs > 0) noteFailedImage(job.id)
    this.#log.warn('Derived analysis waiting for local prerequisites', getAiErrorDiagnostics(error))
  }

  #defer(job: DerivedJob, durationMs: number) {
    this.#deferredUntil.set(getJobKey(job), Date.now() + durationMs)
  }

  #canStartJob(): boolean {
    return this.#canRun() && !getSyncManager()?.isExchangingRows()
  }

  #canRun(): boolean {
    return this.#isStarted && isAiAvailableForBackgroundWork(this.#userId)
  }
}

const getJobKey = ({ id, revision }: DerivedJob) => `${id}:${revision}`
