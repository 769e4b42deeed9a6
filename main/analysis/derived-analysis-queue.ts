/**
 * Refines what analysis has stored, one moment or one image at a time, whenever the journal is open and the service within
 * reach. It never begins anything while a sync runs; what is under way then is still stored.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AiWorkConfig } from '#config/environment.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { FailingTexts } from '#services/ai/failing-texts.ts'
import { createLogger, type Logger } from '#services/logging/logger.ts'
import { aiAccessToken, mayAskAI } from '../ai/service-access.ts'
import { onAppStateChanged } from '../app-state/app-state.ts'
import {
  applyEnrichment,
  applyImageAnalysis,
  type DerivedJob,
  type DerivedJobKind,
  findDerivedJob,
  getEnrichmentSource,
  getImageSource,
  keepOlderResults,
} from '../db-ops/analysis-jobs.ts'
import { onDatabaseChanged } from '../db-ops/change-notices.ts'
import { noteFailedImage } from '../db-ops/failed-images.ts'
import { getSyncManager, onSyncCompleted } from '../sync/sync-manager.ts'
import { notifyAnalysisCompleted, notifyAnalysisSchedulingChanged } from './analysis-notices.ts'
import { analyzeImage } from './image-matching.ts'
import { type DerivedJobOptions, enrichMoment } from './moment-enrichment.ts'

const INTERVAL_MS = 30_000
const REQUEST_TIMEOUT_MS = 300_000
/** After a failure that may pass by itself, such as an image whose file another device still has to send. */
const DEFERRAL_MS = 60_000

interface JobOptions extends DerivedJobOptions {
  failsAlone: true | 'perhaps'
}

/** How one job of each kind is done. Answers false when its source has changed meanwhile, and null when it is gone. */
const JOBS: Record<DerivedJobKind, (id: string, options: JobOptions) => Promise<boolean | null>> = {
  enrichment: async (id, options) => {
    const source = getEnrichmentSource(id)
    if (!source) return null
    const result = await askWithin(options, (scoped) => enrichMoment(source, scoped))
    return applyEnrichment(source, result)
  },
  image: async (id, options) => {
    const source = getImageSource(id)
    if (!source) return null
    const result = await askWithin(options, (scoped) => analyzeImage(source, scoped))
    return applyImageAnalysis(source, result)
  },
}

/** A pause of all background work reaches the requests. What arrives after one, or after a lock, is dropped. */
function askWithin<Result>(
  { failsAlone, ...options }: JobOptions,
  ask: (options: DerivedJobOptions) => Promise<Result>,
) {
  return analysisRequestPolicy.run(options.signal, (signal) => ask({ ...options, signal }), { failsAlone })
}

export class DerivedAnalysisQueue {
  readonly #kind: DerivedJobKind
  readonly #proxyUrl: string
  readonly #log: Logger
  #userId: string | null = null
  #isStarted = false
  #isScheduled = false
  #pass: { controller: AbortController; ended: Promise<void> } | null = null
  #timer: NodeJS.Timeout | undefined
  #subscriptions: (() => void)[] = []
  /** Jobs that have to wait, by id and revision, with the time until which they do. */
  readonly #deferred = new Map<string, number>()
  readonly #failing = new FailingTexts()

  constructor(kind: DerivedJobKind, { tinfoilProxyUrl }: AiWorkConfig) {
    this.#kind = kind
    this.#proxyUrl = tinfoilProxyUrl
    this.#log = createLogger(kind === 'image' ? 'ImageAnalysis' : 'MomentEnrichment')
  }

  initialize(userId: string): void {
    if (userId !== this.#userId) {
      this.#pass?.controller.abort()
      this.#deferred.clear()
    }
    this.#userId = userId
  }

  getActiveJobCount(): number {
    return this.#pass ? 1 : 0
  }

  start(): void {
    if (this.#isStarted) return
    this.#isStarted = true
    const scheduleOrAbort = () => (this.#mayStore() ? this.schedule() : this.#pass?.controller.abort())
    this.#subscriptions = [
      analysisRequestPolicy.onChanged(scheduleOrAbort),
      onAppStateChanged(scheduleOrAbort),
      onDatabaseChanged(() => this.schedule()),
      onSyncCompleted(() => this.schedule()),
    ]
    this.#timer = setInterval(() => this.schedule(), INTERVAL_MS).unref()
    this.schedule()
  }

  async stop(): Promise<void> {
    this.#isStarted = false
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    this.#subscriptions = []
    clearInterval(this.#timer)
    this.#pass?.controller.abort()
    await this.#pass?.ended
    this.#userId = null
    this.#deferred.clear()
  }

  /** However many writes ask for it, one pass begins, and none when nothing is due: most saves leave nothing to do. */
  schedule(): void {
    if (this.#isScheduled || this.#pass || !this.#mayBegin()) return
    this.#isScheduled = true
    queueMicrotask(() => {
      this.#isScheduled = false
      if (this.#pass || !this.#mayBegin() || !this.#findJob()) return
      const controller = new AbortController()
      this.#pass = { controller, ended: this.#run(controller.signal) }
      notifyAnalysisSchedulingChanged()
    })
  }

  async #run(signal: AbortSignal): Promise<void> {
    try {
      await keepOlderResults(this.#kind)
      for (let job = this.#next(signal); job; job = this.#next(signal)) {
        await this.#do(job, signal)
        // A real turn of the event loop: this must not hold up the window, whatever becomes of the jobs.
        await nextTurn()
      }
    } catch (error) {
      if (!signal.aborted) this.#log.warn('Derived analysis scheduler deferred', getAiErrorDiagnostics(error))
    } finally {
      this.#pass = null
      notifyAnalysisSchedulingChanged()
      // A chapter waits for its photographs.
      if (this.#kind === 'image' && !signal.aborted) notifyAnalysisCompleted()
    }
  }

  #next(signal: AbortSignal): DerivedJob | null {
    return !signal.aborted && this.#mayBegin() ? this.#findJob() : null
  }

  #findJob(): DerivedJob | null {
    const now = Date.now()
    return findDerivedJob(this.#kind, (job) => (this.#deferred.get(keyOf(job)) ?? 0) <= now)
  }

  async #do(job: DerivedJob, signal: AbortSignal): Promise<void> {
    const failsAlone = this.#failing.failsAlone(keyOf(job))
    const options = { accessToken: aiAccessToken, proxyUrl: this.#proxyUrl, timeout: REQUEST_TIMEOUT_MS, signal }
    try {
      const isDone = await JOBS[this.#kind](job.id, { ...options, failsAlone })
      // Without a source, or when it keeps changing, it would be found again at once, for ever.
      if (isDone) this.#deferred.delete(keyOf(job))
      else this.#defer(job, isDone === null || this.#deferred.has(keyOf(job)) ? DEFERRAL_MS : 0)
    } catch (error) {
      if (signal.aborted) return
      // A text or an image that no answer can be used for waits until it changes, or for the next start.
      const waitMs = this.#failing.waitAfter(error, keyOf(job))
      this.#defer(job, Math.max(waitMs, DEFERRAL_MS))
      if (this.#kind === 'image' && waitMs > 0) noteFailedImage(job.id)
      this.#log.warn('Derived analysis waiting for local prerequisites', getAiErrorDiagnostics(error))
    }
  }

  #defer(job: DerivedJob, durationMs: number) {
    this.#deferred.set(keyOf(job), Date.now() + durationMs)
  }

  #mayBegin(): boolean {
    return this.#mayStore() && !getSyncManager()?.isExchangingRows()
  }

  #mayStore(): boolean {
    return this.#isStarted && mayAskAI(this.#userId)
  }
}

const keyOf = ({ id, revision }: DerivedJob) => `${id}:${revision}`
