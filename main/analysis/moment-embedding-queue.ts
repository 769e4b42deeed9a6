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
import { aiAccessToken, mayAskAI } from '../ai/service-access.ts'
import { onAppStateChanged } from '../app-state/app-state.ts'
import {
  type EmbeddedText,
  ensureMissingMomentEmbeddings,
  getTextsToEmbed,
  listMomentsToEmbed,
  markMomentEmbeddingReady,
} from '../db-ops/moment-embeddings.ts'
import { nextWriteTime, notifyHiddenWrite } from '../db-ops/records.ts'
import { onSyncCompleted } from '../sync/sync-manager.ts'

const log = createLogger('MomentEmbeddings')

/** The first page of the journal, which has just been opened, asks the same main process. */
const FIRST_RUN_AFTER_MS = 1000

/**
 * Has the service turn moments into vectors, some at a time, so that they are found by meaning. What fails stays as it was
 * and is taken up by the next run; there is no timer, since everything that can help also starts one.
 */
export class MomentEmbeddingQueue {
  readonly #proxyUrl: string
  #userId: string | null = null
  #subscriptions: (() => void)[] = []
  #run: AbortController | null = null
  /** A run was asked for while another one went on. */
  #isScheduled = false
  readonly #failing = new FailingTexts()

  constructor(proxyUrl: string) {
    this.#proxyUrl = proxyUrl
  }

  initialize(userId: string): void {
    this.#userId = userId
  }

  /** From now on it runs whenever something may be due. */
  start(): void {
    if (this.#subscriptions.length > 0) return
    const runOrEnd = () => (this.canRun() ? this.schedule() : this.#run?.abort())
    const firstRun = setTimeout(() => this.schedule(), FIRST_RUN_AFTER_MS)
    this.#subscriptions = [
      () => clearTimeout(firstRun),
      onAppStateChanged(runOrEnd),
      analysisRequestPolicy.onChanged(runOrEnd),
      onSyncCompleted(() => this.schedule()),
    ]
  }

  /** Also forgets the user, so that it does nothing until it is initialised again. */
  stop(): void {
    this.#run?.abort()
    for (const unsubscribe of this.#subscriptions) unsubscribe()
    this.#subscriptions = []
    this.#isScheduled = false
    this.#userId = null
  }

  /** Asks for a run, over the moments of this entry if one is given. One that has to wait goes over all. */
  schedule(entryId?: string): void {
    if (!this.#userId) return
    if (this.#run) this.#isScheduled = true
    else queueMicrotask(() => void this.#start(entryId))
  }

  canRun(): boolean {
    return mayAskAI(this.#userId)
  }

  async #start(entryId?: string) {
    if (!this.canRun()) return
    if (this.#run) {
      this.#isScheduled = true // another one was asked for in the same moment, and may be for one day only
      return
    }
    const run = new AbortController()
    this.#run = run
    this.#isScheduled = false
    try {
      if ((await ensureMissingMomentEmbeddings(run.signal)) > 0) notifyHiddenWrite('moment embeddings')
      await this.#embed(await listMomentsToEmbed(run.signal, entryId), run.signal)
    } catch (error) {
      // A change of the policy ends this run and asks for the next, which takes up what is left.
      if (!run.signal.aborted && !this.#isScheduled) {
        log.warn('Embedding analysis paused; unfinished vectors remain pending', getAiErrorDiagnostics(error))
      }
    } finally {
      this.#run = null
      if (this.#isScheduled) this.schedule()
    }
  }

  async #embed(momentIds: string[], signal: AbortSignal) {
    for (let next = 0; next < momentIds.length; next += MOMENT_EMBEDDING_BATCH_SIZE) {
      const moments = getTextsToEmbed(momentIds.slice(next, next + MOMENT_EMBEDDING_BATCH_SIZE))
      await this.#embedTogether(
        moments.filter(({ id }) => !this.#failing.isWaiting(id)),
        signal,
      )
      await nextTurn()
      signal.throwIfAborted()
    }
  }

  /** Where the service fails at them, each is asked for by itself. */
  async #embedTogether(moments: EmbeddedText[], signal: AbortSignal): Promise<void> {
    const [first, ...others] = moments
    if (!first) return
    try {
      const vectors = await analysisRequestPolicy.run(
        signal,
        (signal) =>
          createEmbeddings(moments.map(textOf), { accessToken: aiAccessToken, proxyUrl: this.#proxyUrl, signal }),
        { failsAlone: this.#failing.failsAlone(...moments.map(({ id }) => id)) },
      )
      signal.throwIfAborted()
      const now = nextWriteTime()
      for (const [index, moment] of moments.entries()) markMomentEmbeddingReady(moment, vectors[index] as number[], now)
      notifyHiddenWrite('moment embeddings')
    } catch (error) {
      signal.throwIfAborted()
      if (!(error instanceof AiTextFailedError)) throw error
      if (others.length > 0) for (const moment of moments) await this.#embedTogether([moment], signal)
      else this.#failing.waitAfter(error, first.id)
    }
  }
}

const textOf = ({ name, summary }: EmbeddedText) => formatMomentEmbeddingDocument(name, summary)
