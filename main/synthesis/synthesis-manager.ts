/**
 * Writes a chapter for each month that is over, one at a time. Outdated chapters come first, then missing ones, and the
 * newest month comes first in both groups. The writing begins when the changes of other devices have been pulled and no
 * days are being analysed.
 *
 * The window shows the queue state: "idle", then "running" with the month, and at the end "idle" again or "failed".
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AnalysisConfig } from '#config/environment.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { MonthKey } from '#shared/day-key.ts'
import type { SynthesisPeriod, SynthesisQueueState } from '#shared/synthesis.ts'
import { getAiAccessToken, isAiAvailableForBackgroundWork } from '../ai/service-access.ts'
import { aiWorkCoordinator } from '../ai/work-coordinator.ts'
import { onAnalysisCompleted } from '../analysis/analysis-notices.ts'
import { onAppStateChanged } from '../app-state/app-state.ts'
import { coalesceCalls } from '../coalesce-calls.ts'
import {
  backfillLegacyMonthlySyntheses,
  findUnreadableChapterIds,
  markSynthesesStaleForPromptVersion,
  markSynthesisStaleIfExists,
} from '../db-ops/chapter-maintenance.ts'
import { findNextChapterMonth } from '../db-ops/chapter-months.ts'
import { onSynthesisWorkAvailable } from '../db-ops/chapter-staleness.ts'
import { forgetRefusedMonth, isRefusedMonth, rememberRefusedMonths } from '../db-ops/refused-months.ts'
import { notifyWindowsSoon } from '../ipc/notices.ts'
import { getSyncManager, onSyncCompleted } from '../sync/sync-manager.ts'
import { SYNTHESIS_PROMPT_VERSION } from './chapter-prompt.ts'
import { generateSynthesis } from './generate-chapter.ts'

const log = createLogger('SynthesisManager')

/**
 * If the model gives no usable chapter for this many months in a row, the AI service probably has a problem, and all AI
 * work is paused.
 */
const MAX_CONSECUTIVE_REFUSALS = 3

const IDLE: SynthesisQueueState = { kind: 'idle' }

export class SynthesisManager {
  readonly #config: AnalysisConfig
  #userId: string | null = null
  #isRunning = false
  #subscriptions: (() => void)[] = []
  /** Whether the changes of other devices have been pulled, and outdated chapters have been marked. */
  #isPrepared = false
  /** Aborts the chapter that is being written. */
  #controller: AbortController | null = null
  #currentChapter: Promise<unknown> | null = null
  /**
   * How often the moments of each month have changed since `start` was called. This shows whether a month has changed
   * while its chapter was being written.
   */
  readonly #revisions = new Map<MonthKey, number>()
  /**
   * Months for which the model has given no usable chapter. They are tried again when their moments change, or when the
   * user resumes the background work after a pause.
   */
  readonly #refusedMonths = new Map<MonthKey, SynthesisPeriod>()
  #consecutiveRefusals = 0
  #isPolicyBlocked = false
  #queueState = IDLE

  constructor(config: AnalysisConfig) {
    this.#config = config
    log.debug('Created')
  }

  async initialize(userId: string): Promise<void> {
    if (this.#userId !== null && this.#userId !== userId) {
      this.#controller?.abort()
      this.#resetProgress()
    }
    this.#userId = userId
  }

  getIsRunning(): boolean {
    return this.#isRunning
  }

  getIsGenerating(): boolean {
    return this.#controller !== null
  }

  getQueueState(): SynthesisQueueState {
    return this.#queueState
  }

  start(): void {
    if (this.#isRunning) return
    this.#isRunning = true
    this.#subscriptions = [
      analysisRequestPolicy.onChanged(() => this.#handlePolicyChange()),
      onAppStateChanged(() => (this.#canUseAI() ? this.#scheduleImmediate() : this.#pause())),
      onAnalysisCompleted(() => this.#scheduleImmediate()),
      onSyncCompleted(() => this.#isPrepared || this.#scheduleImmediate()),
      onSynthesisWorkAvailable((periods) => this.#handleWorkAvailable(periods)),
    ]
    this.#scheduleImmediate()
    log.info('Started')
  }

  /** Stops writing chapters. The unfinished chapter is discarded. */
  async stop(): Promise<void> {
    if (!this.#isRunning) return
    this.#isRunning = false
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    this.#subscriptions = []
    this.#controller?.abort()
    // Wait only for the chapter. `#run` may still be waiting for a sync, but it ends by itself after that.
    await this.#currentChapter
    this.#userId = null
    this.#resetProgress()
    log.info('Stopped')
  }

  #resetProgress() {
    this.#isPrepared = false
    this.#revisions.clear()
    this.#refusedMonths.clear()
    this.#consecutiveRefusals = 0
    this.#setQueueState(IDLE)
  }

  #pause() {
    this.#isPrepared = false // other devices may write chapters during the pause
    this.#controller?.abort()
    this.#setQueueState(IDLE)
  }

  /**
   * Called when all background work is paused or resumed. When the user resumes the work, the months for which the
   * model has given no usable chapter are tried again.
   */
  #handlePolicyChange() {
    const wasBlocked = this.#isPolicyBlocked
    this.#isPolicyBlocked = analysisRequestPolicy.blocked
    if (this.#isPolicyBlocked) return this.#controller?.abort()
    if (wasBlocked) this.#refusedMonths.clear()
    this.#scheduleImmediate()
  }

  /** Called when the moments of these months have changed. */
  #handleWorkAvailable(periods: SynthesisPeriod[]) {
    for (const { key } of periods) {
      this.#refusedMonths.delete(key)
      this.#revisions.set(key, (this.#revisions.get(key) ?? 0) + 1)
    }
  }

  /** Looks for chapters to write. If chapters are being written already, it looks once more when they are done. */
  #scheduleImmediate() {
    if (!this.#isRunning) return
    if (this.#queueState.kind === 'failed') this.#finishQueue()
    void this.#run()
  }

  readonly #run = coalesceCalls(async () => {
    await nextTurn()
    if (!this.#isRunning) return
    try {
      await this.#writeChapters()
    } catch (error) {
      log.error('Synthesis queue failed unexpectedly', getAiErrorDiagnostics(error))
      this.#failQueue('generation_failed')
    }
  })

  async #writeChapters(): Promise<void> {
    if (!this.#canUseAI()) return this.#finishQueue()
    if (!(await this.#prepare())) return this.#failQueue(this.#canUseAI() ? 'generation_failed' : 'offline')
    while (this.#isPrepared && this.#canUseAI()) {
      const unreadable = await findUnreadableChapterIds()
      const period = this.#canUseAI() && findNextChapterMonth([...this.#refusedMonths.keys()], unreadable)
      if (!period || !aiWorkCoordinator.tryAcquireSynthesis()) break
      this.#currentChapter = this.#writeChapter(period)
      await this.#currentChapter
      // Let the main process handle requests of the window before the next chapter is written.
      await nextTurn()
    }
    this.#finishQueue()
  }

  /**
   * Waits until the changes of other devices have been pulled, and marks outdated chapters. Returns false if no chapter
   * can be written now.
   */
  async #prepare(): Promise<boolean> {
    if (this.#isPrepared) return true
    const isSynced = (await getSyncManager()?.ensureSyncedBeforeSynthesis()) ?? false
    if (!isSynced || !this.#userId || !this.#canUseAI()) return false
    backfillLegacyMonthlySyntheses(this.#userId)
    await reconcilePromptVersion()
    this.#isPrepared = this.#canUseAI() // the manager may have been stopped in the meantime
    return this.#isPrepared
  }

  /**
   * Writes one chapter, and calls `aiWorkCoordinator.releaseSynthesis` at the end. The caller must have called
   * `tryAcquireSynthesis` before. Never rejects.
   */
  async #writeChapter(period: SynthesisPeriod): Promise<void> {
    const controller = new AbortController()
    this.#controller = controller
    const revision = this.#revisions.get(period.key)
    this.#setQueueState({ kind: 'running', period })
    log.info('Generating synthesis', { period: period.key })
    try {
      const userId = this.#userId ?? ''
      const proxyUrl = this.#config.tinfoilProxyUrl
      const isStored = await analysisRequestPolicy.run(
        controller.signal,
        (signal) => generateSynthesis({ userId, period, accessToken: getAiAccessToken, proxyUrl, signal }),
        { isolateFailure: isRefusedMonth(period.key) },
      )
      this.#consecutiveRefusals = 0
      if (isStored) forgetRefusedMonth(period.key)
      // If the month has changed in the meantime, the chapter is outdated already and is written again next.
      if (isStored && this.#revisions.get(period.key) !== revision) markSynthesisStaleIfExists(period)
    } catch (error) {
      if (analysisRequestPolicy.blocked) rememberRefusedMonths([period.key])
      if (controller.signal.aborted) return
      log.error('Synthesis generation failed', { period: period.key, ...getAiErrorDiagnostics(error) })
      this.#refusedMonths.set(period.key, period)
      if (isRefusedMonth(period.key) || ++this.#consecutiveRefusals < MAX_CONSECUTIVE_REFUSALS) return
      this.#consecutiveRefusals = 0
      rememberRefusedMonths([...this.#refusedMonths.keys()])
      analysisRequestPolicy.pause('service_unavailable')
    } finally {
      this.#controller = null
      aiWorkCoordinator.releaseSynthesis()
    }
  }

  #canUseAI(): boolean {
    return this.#isRunning && isAiAvailableForBackgroundWork(this.#userId)
  }

  /** Called when there are no more chapters to write. */
  #finishQueue() {
    const refusedMonths = [...this.#refusedMonths.values()].sort((a, b) => b.key.localeCompare(a.key)) // newest first
    if (refusedMonths.length > 0) this.#failQueue('generation_failed', ...refusedMonths)
    else this.#setQueueState(IDLE)
  }

  #failQueue(reason: 'generation_failed' | 'offline', ...months: SynthesisPeriod[]) {
    const [period = null, ...others] = months
    this.#setQueueState({ kind: 'failed', reason, period, ...(others.length > 0 && { others }) })
  }

  #setQueueState(state: SynthesisQueueState) {
    if (JSON.stringify(state) === JSON.stringify(this.#queueState)) return
    this.#queueState = state
    notifyWindowsSoon('synthesis:queue-state-changed')
  }
}

/** Marks chapters as outdated if they were written with an older version of the prompt. */
async function reconcilePromptVersion(): Promise<void> {
  const markedCount = await markSynthesesStaleForPromptVersion(SYNTHESIS_PROMPT_VERSION)
  if (markedCount === 0) return
  log.info('Marked syntheses stale for a newer prompt version', { version: SYNTHESIS_PROMPT_VERSION })
}

let manager: SynthesisManager | null = null

export function initSynthesisManager(config: AnalysisConfig): SynthesisManager {
  void shutdownSynthesisManager()
  manager = new SynthesisManager(config)
  return manager
}

export const getSynthesisManager = () => manager

export async function shutdownSynthesisManager(): Promise<void> {
  const oldManager = manager
  manager = null
  await oldManager?.stop()
}
