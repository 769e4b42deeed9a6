import { setImmediate as nextTurn } from 'node:timers/promises'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { getAiErrorDiagnostics } from '#services/ai/diagnostics.ts'
import {
  createEmbeddings,
  formatMomentEmbeddingDocument,
  MOMENT_EMBEDDING_BATCH_SIZE,
} from '#services/ai/embeddings.ts'
import { AiTextFailedError } from '#services/ai/errors.ts'
import { FailingTexts } from '#services/ai/failing-texts.ts'
import { createLogger } from '#services/logging/logger.ts'
import { getAiAccessToken, isAiAvailableForBackgroundWork } from '../ai/service-access.ts'
import { onAppStateChanged } from '../app-state/app-state.ts'
import {
  ensureMissingMomentEmbeddings,
  getMomentTextsToEmbed,
  listMomentIdsToEmbed,
  type MomentTextToEmbed,
  markMomentEmbeddingReady,
} from '../db-ops/moment-embeddings.ts'
import { nextWriteTime, notifySyncOfWrite } from '../db-ops/records.ts'
import { onSyncCompleted } from '../sync/sync-manager.ts'

const log = createLogger('MomentEmbeddings')

/** The first run is delayed, because the main process first has to serve the window's first page. */
const FIRST_RUN_DELAY_MS = 1000

/**
 * Computes search vectors for moments, so that they can be found by their meaning. If requests fail, the next run tries
 * again. A run starts after each sync and when the AI service can be used again, so no timer is needed.
 */
export class MomentEmbeddingQueue {
  readonly #proxyUrl: string
  #userId: string | null = null
  #subscriptions: (() => void)[] = []
  #currentRun: AbortController | null = null
  /** Whether another run starts after the current one. */
  #isScheduled = false
  readonly #failingTexts = new FailingTexts()

  constructor(proxyUrl: string) {
    this.#proxyUrl = proxyUrl
  }

  initialize(userId: string): void {
    this.#userId = userId
  }

  /** From now on, a run starts whenever there may be moments without a vector. */
  start(): void {
    if (this.#subscriptions.length > 0) return
    const scheduleOrAbort = () => {
      if (this.canRun()) this.schedule()
      else this.#currentRun?.abort()
    }
    const firstRun = setTimeout(() => this.schedule(), FIRST_RUN_DELAY_MS)
    this.#subscriptions = [
      () => clearTimeout(firstRun),
      onAppStateChanged(scheduleOrAbort),
      analysisRequestPolicy.onChanged(scheduleOrAbort),
      onSyncCompleted(() => this.schedule()),
    ]
  }

  /** Also clears the user. Call `initialize` before the next start. */
  stop(): void {
    this.#currentRun?.abort()
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    this.#subscriptions = []
    this.#isScheduled = false
    this.#userId = null
  }

  /**
   * Starts a run. With `entryId`, the run only handles the moments of this entry. If a run is already active, a new run
   * for all entries starts after it.
   */
  schedule(entryId?: string): void {
    if (!this.#userId) return
    if (this.#currentRun) this.#isScheduled = true
    else queueMicrotask(() => void this.#runOnce(entryId))
  }

  canRun(): boolean {
    return isAiAvailableForBackgroundWork(this.#userId)
  }

  async #runOnce(entryId?: string) {
    if (!this.canRun()) return
    if (this.#currentRun) {
      // The current run may only handle a single entry, so start another run for all entries when it has ended.
      this.#isScheduled = true
      return
    }
    const run = new AbortController()
    this.#currentRun = run
    this.#isScheduled = false
    try {
      const addedRowCount = await ensureMissingMomentEmbeddings(run.signal)
      if (addedRowCount > 0) notifySyncOfWrite('moment embeddings')
      const momentIds = await listMomentIdsToEmbed(run.signal, entryId)
      await this.#embedInBatches(momentIds, run.signal)
    } catch (error) {
      // Don't report the error if this run was aborted, or if another run follows. This happens, for example, when
      // background work is paused or resumed.
      if (!run.signal.aborted && !this.#isScheduled) {
        log.warn('Embedding analysis paused; unfinished vectors remain pending', getAiErrorDiagnostics(error))
      }
    } finally {
      this.#currentRun = null
      if (this.#isScheduled) this.schedule()
    }
  }

  async #embedInBatches(momentIds: string[], signal: AbortSignal) {
    for (let start = 0; start < momentIds.length; start += MOMENT_EMBEDDING_BATCH_SIZE) {
      const moments = getMomentTextsToEmbed(momentIds.slice(start, start + MOMENT_EMBEDDING_BATCH_SIZE))
      const dueMoments = moments.filter(({ id }) => !this.#failingTexts.isPostponed(id))
      await this.#embedBatch(dueMoments, signal)
      await nextTurn()
      signal.throwIfAborted()
    }
  }

  /** Embeds several moments in one request. If the service fails, each moment gets its own request. */
  async #embedBatch(moments: MomentTextToEmbed[], signal: AbortSignal): Promise<void> {
    const [firstMoment, ...otherMoments] = moments
    if (!firstMoment) return
    try {
      const vectors = await this.#requestVectors(moments, signal)
      signal.throwIfAborted()
      saveVectors(moments, vectors)
    } catch (error) {
      signal.throwIfAborted()
      if (!(error instanceof AiTextFailedError)) throw error
      if (otherMoments.length > 0) for (const moment of moments) await this.#embedBatch([moment], signal)
      else this.#failingTexts.recordFailure(error, firstMoment.id)
    }
  }

  #requestVectors(moments: MomentTextToEmbed[], signal: AbortSignal): Promise<number[][]> {
    const texts = moments.map(({ name, summary }) => formatMomentEmbeddingDocument(name, summary))
    const options = { accessToken: getAiAccessToken, proxyUrl: this.#proxyUrl }
    const isolatesFailure = this.#failingTexts.getFailureIsolation(...moments.map(({ id }) => id))
    return analysisRequestPolicy.run(
      signal,
      (requestSignal) => createEmbeddings(texts, { ...options, signal: requestSignal }),
      { isolateFailure: isolatesFailure },
    )
  }
}

function saveVectors(moments: MomentTextToEmbed[], vectors: number[][]): void {
  const now = nextWriteTime()
  for (const [index, moment] of moments.entries()) markMomentEmbeddingReady(moment, vectors[index] as number[], now)
  notifySyncOfWrite('moment embeddings')
}
