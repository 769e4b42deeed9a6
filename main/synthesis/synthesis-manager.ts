/**
 * Writes a chapter for each month that is over, one at a time: first those whose month has changed since, then those that are
 * missing, the newest first. It begins once all that other devices wrote has arrived, and never while days are analysed.
 *
 *     analysis done, AI within reach ──▶ idle ──▶ running(month) ──▶ … ──▶ idle, or failed
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AiWorkConfig } from '#config/environment.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { MonthKey } from '#shared/day-key.ts'
import type { SynthesisPeriod, SynthesisQueueState } from '#shared/synthesis.ts'
import { aiAccessToken, mayAskAI } from '../ai/service-access.ts'
import { aiWorkCoordinator } from '../ai/work-coordinator.ts'
import { onAnalysisCompleted } from '../analysis/analysis-notices.ts'
import { onAppStateChanged } from '../app-state/app-state.ts'
import { findMonthToWrite } from '../db-ops/chapter-months.ts'
import {
  backfillLegacyMonthlySyntheses,
  findUnreadableChapters,
  markSynthesesStaleForPromptVersion,
  markSynthesisStaleIfExists,
} from '../db-ops/chapter-upkeep.ts'
import { forgetRefusedMonth, hasPausedBefore, rememberRefusedMonths } from '../db-ops/refused-months.ts'
import { onSynthesisWorkAvailable } from '../db-ops/staleness.ts'
import { notifyWindowsSoon } from '../ipc/notices.ts'
import { singleFlight } from '../single-flight.ts'
import { getSyncManager, onSyncCompleted } from '../sync/sync-manager.ts'
import { SYNTHESIS_PROMPT_VERSION } from './chapter-prompt.ts'
import { generateSynthesis } from './generate-chapter.ts'

const log = createLogger('SynthesisManager')

/** When so many months in a row are refused, the fault is not theirs. */
const MAX_REFUSALS_IN_A_ROW = 3

const IDLE: SynthesisQueueState = { kind: 'idle' }

export class SynthesisManager {
  readonly #config: AiWorkConfig
  #userId: string | null = null
  #isRunning = false
  #subscriptions: (() => void)[] = []
  /** Everything of the other devices is here, and the stored chapters are made ready. */
  #isPrepared = false
  /** Of the chapter that is being written. */
  #controller: AbortController | null = null
  #writing: Promise<unknown> | null = null
  /** How often the sources of each month have changed since the start. */
  readonly #revisions = new Map<MonthKey, number>()
  /** Months that no usable chapter came for. They wait until their sources change, or somebody asks to go on. */
  readonly #refused = new Map<MonthKey, SynthesisPeriod>()
  #refusalsInARow = 0
  #isPolicyBlocked = false
  #queueState = IDLE

  constructor(config: AiWorkConfig) {
    this.#config = config
    log.debug('Created')
  }

  async initialize(userId: string): Promise<void> {
    if (this.#userId !== null && this.#userId !== userId) {
      this.#controller?.abort()
      this.#forget()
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

  // ---- what wakes it

  start(): void {
    if (this.#isRunning) return
    this.#isRunning = true
    this.#subscriptions = [
      analysisRequestPolicy.onChanged(() => this.#followPolicy()),
      onAppStateChanged(() => (this.#canUseAI() ? this.#schedule() : this.#pause())),
      onAnalysisCompleted(() => this.#schedule()),
      onSyncCompleted(() => this.#isPrepared || this.#schedule()),
      onSynthesisWorkAvailable((periods) => periods.forEach(this.#noteChange)),
    ]
    this.#schedule()
    log.info('Started')
  }

  /** Nothing of a chapter that is being written is kept. */
  async stop(): Promise<void> {
    if (!this.#isRunning) return
    this.#isRunning = false
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    this.#subscriptions = []
    this.#controller?.abort()
    // Only for the chapter. What else is under way may wait for a sync, and finds by itself that it is over.
    await this.#writing
    this.#userId = null
    this.#forget()
    log.info('Stopped')
  }

  #forget() {
    this.#isPrepared = false
    this.#revisions.clear()
    this.#refused.clear()
    this.#refusalsInARow = 0
    this.#setQueueState(IDLE)
  }

  #pause() {
    this.#isPrepared = false // other devices may write chapters meanwhile
    this.#controller?.abort()
    this.#setQueueState(IDLE)
  }

  /** Whoever ends a pause of all background work wants what was refused to be tried again, too. */
  #followPolicy() {
    const wasBlocked = this.#isPolicyBlocked
    this.#isPolicyBlocked = analysisRequestPolicy.blocked
    if (this.#isPolicyBlocked) return this.#controller?.abort()
    if (wasBlocked) this.#refused.clear()
    this.#schedule()
  }

  readonly #noteChange = ({ key }: SynthesisPeriod) => {
    this.#refused.delete(key)
    this.#revisions.set(key, (this.#revisions.get(key) ?? 0) + 1)
  }

  /** However often it is asked for while chapters are written, the journal is looked through once more afterwards. */
  #schedule() {
    if (!this.#isRunning) return
    if (this.#queueState.kind === 'failed') this.#rest()
    void this.#run()
  }

  readonly #run = singleFlight(async () => {
    await nextTurn()
    if (!this.#isRunning) return
    try {
      await this.#writeChapters()
    } catch (error) {
      log.error('Synthesis queue failed unexpectedly', getAiErrorDiagnostics(error))
      this.#fail('generation_failed')
    }
  })

  // ---- what is written

  async #writeChapters(): Promise<void> {
    if (!this.#canUseAI()) return this.#rest()
    if (!(await this.#prepare())) return this.#fail(this.#canUseAI() ? 'generation_failed' : 'offline')
    while (this.#isPrepared && this.#canUseAI()) {
      const unreadable = await findUnreadableChapters()
      const period = this.#canUseAI() && findMonthToWrite([...this.#refused.keys()], unreadable)
      if (!period || !aiWorkCoordinator.tryAcquireSynthesis()) break
      this.#writing = this.#write(period)
      await this.#writing
      // A real turn of the event loop: whatever becomes of the months, the window is served.
      await nextTurn()
    }
    this.#rest()
  }

  /** What is done before the first chapter, and only when nothing newer can still arrive from another device. */
  async #prepare(): Promise<boolean> {
    if (this.#isPrepared) return true
    const isSynced = (await getSyncManager()?.ensureSyncedBeforeSynthesis()) ?? false
    if (!isSynced || !this.#userId || !this.#canUseAI()) return false
    backfillLegacyMonthlySyntheses(this.#userId)
    if ((await markSynthesesStaleForPromptVersion(SYNTHESIS_PROMPT_VERSION)) > 0) {
      log.info('Marked syntheses stale for a newer prompt version', { version: SYNTHESIS_PROMPT_VERSION })
    }
    this.#isPrepared = this.#canUseAI() // it may have been stopped meanwhile
    return this.#isPrepared
  }

  /** Has the turn of the AI work, and gives it back. Never rejects. */
  async #write(period: SynthesisPeriod): Promise<void> {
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
        (signal) => generateSynthesis({ userId, period, accessToken: aiAccessToken, proxyUrl, signal }),
        { failsAlone: hasPausedBefore(period.key) },
      )
      this.#refusalsInARow = 0
      if (isStored) forgetRefusedMonth(period.key)
      // The month changed while the model read it, so the chapter is written again at once.
      if (isStored && this.#revisions.get(period.key) !== revision) markSynthesisStaleIfExists(period)
    } catch (error) {
      if (analysisRequestPolicy.blocked) rememberRefusedMonths([period.key])
      if (controller.signal.aborted) return
      log.error('Synthesis generation failed', { period: period.key, ...getAiErrorDiagnostics(error) })
      this.#refused.set(period.key, period)
      if (hasPausedBefore(period.key) || ++this.#refusalsInARow < MAX_REFUSALS_IN_A_ROW) return
      this.#refusalsInARow = 0
      rememberRefusedMonths([...this.#refused.keys()])
      analysisRequestPolicy.pause('service_unavailable')
    } finally {
      this.#controller = null
      aiWorkCoordinator.releaseSynthesis()
    }
  }

  #canUseAI(): boolean {
    return this.#isRunning && mayAskAI(this.#userId)
  }

  // ---- what the windows show

  /** Months that were refused show as failures, whatever else was written. */
  #rest() {
    const refused = [...this.#refused.values()].sort((a, b) => (a.key < b.key ? 1 : -1))
    if (refused.length > 0) this.#fail('generation_failed', ...refused)
    else this.#setQueueState(IDLE)
  }

  #fail(reason: 'generation_failed' | 'offline', ...months: SynthesisPeriod[]) {
    const [period = null, ...others] = months
    this.#setQueueState({ kind: 'failed', reason, period, ...(others.length > 0 && { others }) })
  }

  #setQueueState(state: SynthesisQueueState) {
    if (JSON.stringify(state) === JSON.stringify(this.#queueState)) return
    this.#queueState = state
    notifyWindowsSoon('synthesis:queue-state-changed')
  }
}

let manager: SynthesisManager | null = null

export function initSynthesisManager(config: AiWorkConfig): SynthesisManager {
  void shutdownSynthesisManager()
  manager = new SynthesisManager(config)
  return manager
}

export const getSynthesisManager = () => manager

export async function shutdownSynthesisManager(): Promise<void> {
  const stopping = manager
  manager = null
  await stopping?.stop()
}
