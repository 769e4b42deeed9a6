/**
 * One calm behaviour for all AI work that nobody waits for: the analysis of entries, search vectors, chapters. Each request
 * is tried twice. When the service asks for patience, all of them hold back together; when a request fails for the second
 * time, all of them stop until somebody asks to go on, unless its text may be to blame. Conversations take no part in this.
 *
 * Work belongs to a generation. A pause ends everything that runs in the present one; going on begins the next.
 */

import { AsyncLocalStorage } from 'node:async_hooks'
import { combineSignals, MAX_TIMER_MS, waitForRetry } from '../abort.ts'
import { createEvent } from '../in-process-event.ts'
import {
  AiProviderResponseError,
  AiRateLimitError,
  AiTextFailedError,
  isUnusableAnswer,
  TinfoilProxyPlaintextError,
} from './errors.ts'

export type AnalysisPolicyPauseReason = 'service_unavailable'

const SHORTEST_COOLDOWN_MS = 60_000
/** When the service fails at more texts in a row, the fault is not theirs. */
const MAX_FAILED_ALONE = 2

interface Scope {
  policy: AnalysisRequestPolicy
  generation: AbortController
  failsAlone: boolean
}

/** Follows background work through everything that it awaits. */
const scope = new AsyncLocalStorage<Scope | undefined>()

/** What others start when they hear of a change is no part of the work that caused it. */
const outsideScope = <Result>(run: () => Result) => scope.run(undefined, run)

export class AnalysisRequestPolicy {
  #generation = new AbortController()
  #userId: string | null = null
  #pauseReason: AnalysisPolicyPauseReason | null = null
  #retryAt = 0
  #cooldownTimer: NodeJS.Timeout | undefined
  #failedAlone = 0
  #checkConnection: () => Promise<unknown> = async () => {}
  readonly #changed = createEvent<void>('analysis-policy-changed')

  readonly onChanged = this.#changed.on

  get reason(): AnalysisPolicyPauseReason | null {
    return this.#pauseReason
  }

  get blocked(): boolean {
    return this.#pauseReason !== null
  }

  get rateLimited(): boolean {
    return this.#retryAt > Date.now()
  }

  /** Another user's work neither waits nor rests for what this one's met. */
  setUser(userId: string): void {
    if (this.#userId !== null && this.#userId !== userId) this.resume()
    this.#userId = userId
  }

  /**
   * A closed laptop is no outage. The check runs when a request got no answer; whoever watches the connection then ends the
   * work through its signal, and nothing is paused.
   */
  setConnectionCheck(check: () => Promise<unknown>): void {
    this.#checkConnection = check
  }

  pause(reason: AnalysisPolicyPauseReason): void {
    if (this.blocked) return
    this.#pauseReason = reason
    this.#failedAlone = 0
    this.#endCooldown()
    this.#tell(() => this.#generation.abort(new Error('Analysis paused')))
  }

  resume(): void {
    const old = this.#generation
    this.#generation = new AbortController()
    this.#pauseReason = null
    this.#endCooldown()
    this.#tell(() => old.abort(new Error('Analysis restarted')))
  }

  /**
   * The operation passes the signal that it is given on to its requests, so that a pause reaches them. Work that `failsAlone`
   * pauses nothing by itself: the service may fail at one text for ever, and no other day would be analysed any more. Work that
   * does so "perhaps" is the first to meet an outage, and pauses everything when others have just failed as well.
   */
  async run<Result>(
    signal: AbortSignal | undefined,
    operation: (signal: AbortSignal) => Promise<Result>,
    { failsAlone = false }: { failsAlone?: boolean | 'perhaps' } = {},
  ): Promise<Result> {
    const generation = this.#generation
    const joined = combineSignals([signal, generation.signal])
    const isAlone = failsAlone === 'perhaps' ? this.#failedAlone < MAX_FAILED_ALONE : failsAlone
    try {
      joined.signal.throwIfAborted()
      const result = await scope.run({ policy: this, generation, failsAlone: isAlone }, () => operation(joined.signal))
      joined.signal.throwIfAborted()
      if (failsAlone) this.#failedAlone = 0
      return result
    } catch (error) {
      if (error instanceof AiTextFailedError && failsAlone === 'perhaps') this.#failedAlone++
      throw error
    } finally {
      joined.end()
    }
  }

  /** Returns once no request has to hold back. */
  async wait(signal?: AbortSignal): Promise<void> {
    const joined = combineSignals([this.#generationOfWork().signal, signal])
    try {
      joined.signal.throwIfAborted()
      while (this.rateLimited) await waitForRetry(this.#retryAt - Date.now(), joined.signal)
    } finally {
      joined.end()
    }
  }

  async retry<Result>(operation: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    const generation = this.#generationOfWork()
    const stopIfEnded = () => {
      signal?.throwIfAborted()
      generation.signal.throwIfAborted()
    }
    const attempt = async () => {
      await this.wait(signal)
      try {
        return { result: await operation() }
      } catch (error) {
        stopIfEnded()
        if (!wasAnswered(error)) {
          await outsideScope(this.#checkConnection).catch(() => {})
          stopIfEnded()
        }
        return { error }
      }
    }

    const first = await attempt()
    if ('result' in first) return first.result as Result
    if (first.error instanceof AiRateLimitError) this.#coolDown(first.error.retryAfterMs)

    const second = await attempt()
    if ('result' in second) return second.result as Result
    if (isUnusableAnswer(second.error)) throw second.error
    // A rate limit is never one text's fault.
    const isAboutText = scope.getStore()?.failsAlone && !(second.error instanceof AiRateLimitError)
    if (isAboutText) throw new AiTextFailedError(second.error)
    this.pause('service_unavailable')
    throw second.error
  }

  /** Work from before a pause or a change of user is over, even where it has not noticed yet. */
  #generationOfWork(): AbortController {
    const work = scope.getStore()
    return work?.policy === this ? work.generation : this.#generation
  }

  #coolDown(retryAfterMs = 0): void {
    this.#retryAt = Math.max(this.#retryAt, Date.now() + Math.max(SHORTEST_COOLDOWN_MS, retryAfterMs))
    this.#tell(() => this.#startCooldownTimer())
  }

  #startCooldownTimer(): void {
    clearTimeout(this.#cooldownTimer)
    const left = this.#retryAt - Date.now()
    if (left <= 0) this.#changed.emit()
    else this.#cooldownTimer = setTimeout(() => this.#startCooldownTimer(), Math.min(left, MAX_TIMER_MS)).unref()
  }

  #endCooldown(): void {
    clearTimeout(this.#cooldownTimer)
    this.#retryAt = 0
  }

  #tell(change: () => void): void {
    outsideScope(() => {
      change()
      this.#changed.emit()
    })
  }
}

/** Whether the service said anything at all. */
function wasAnswered(error: unknown): boolean {
  const answers = [AiRateLimitError, AiProviderResponseError, TinfoilProxyPlaintextError]
  return isUnusableAnswer(error) || answers.some((answer) => error instanceof answer)
}

export const analysisRequestPolicy = new AnalysisRequestPolicy()

/** Whether the calling code runs as background work. */
export const isAnalysisRequest = () => scope.getStore() !== undefined

/** Tries a request twice when it is part of background work, and once when somebody waits for it. */
export function retryAnalysisRequest<Result>(operation: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
  const policy = scope.getStore()?.policy
  return policy ? policy.retry(operation, signal) : operation()
}
