/**
 * Controls the AI requests of all background work: analysing entries, creating search vectors and writing chapters.
 *
 * - A request that fails is tried once more.
 * - After a rate limit, all background requests wait until the cooldown is over.
 * - If the second attempt fails as well, all background work is paused until the user resumes it. The exception is work
 *   whose text may be the cause: see `BackgroundWorkOptions`.
 *
 * Conversations with the user are not background work, and none of this applies to them.
 */

import { AsyncLocalStorage } from 'node:async_hooks'
import { combineSignals, MAX_TIMER_MS, waitForRetry } from '../abort.ts'
import { createEvent } from '../in-process-event.ts'
import {
  AiProviderResponseError,
  AiRateLimitError,
  AiTextFailedError,
  isCausedByText,
  TinfoilProxyPlaintextError,
} from './errors.ts'

export type AnalysisPolicyPauseReason = 'service_unavailable'

const MIN_COOLDOWN_MS = 60_000
/** If the AI service fails at more texts than this in a row, the service is the cause, and not the texts. */
const MAX_ISOLATED_FAILURES = 2

export interface BackgroundWorkOptions {
  /**
   * What happens when a request of this work has failed twice:
   *
   * - false: All background work is paused. This is the default.
   * - true: Only this work fails, with an `AiTextFailedError`. Use it if the service has failed at the same text
   *   before. Otherwise that text would pause all other work again and again.
   * - "perhaps": Only this work fails, unless the service has just failed at several other texts as well. Then it is
   *   probably down, and all background work is paused.
   */
  isolateFailure?: boolean | 'perhaps'
}

interface BackgroundWork {
  policy: AnalysisRequestPolicy
  controller: AbortController
  isolatesFailure: boolean
}

/**
 * The background work that the running code belongs to. `AsyncLocalStorage` passes it on to everything that this work
 * calls.
 */
const currentWork = new AsyncLocalStorage<BackgroundWork | undefined>()

/**
 * Runs listeners outside the current background work. Otherwise, work that a listener starts would count as a part of
 * that background work.
 */
const runOutsideBackgroundWork = <Result>(run: () => Result) => currentWork.run(undefined, run)

export class AnalysisRequestPolicy {
  #controller = new AbortController()
  #userId: string | null = null
  #pauseReason: AnalysisPolicyPauseReason | null = null
  #retryAt = 0
  #cooldownTimer: NodeJS.Timeout | undefined
  #isolatedFailures = 0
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

  /**
   * Call this before starting a user's work. If another user was signed in before, that user's work is aborted, and a
   * pause or a wait after a rate limit ends.
   */
  setUser(userId: string): void {
    if (this.#userId !== null && this.#userId !== userId) this.resume()
    this.#userId = userId
  }

  /**
   * Sets a check that runs when the AI service hasn't responded to a request. The check should find out whether this
   * computer is offline, for example because the laptop was closed. If the computer is offline, the check should abort
   * the signals that were passed to `run`. Otherwise the request is sent again, and a second failure would pause all
   * background work until the user resumes it.
   */
  setConnectionCheck(check: () => Promise<unknown>): void {
    this.#checkConnection = check
  }

  pause(reason: AnalysisPolicyPauseReason): void {
    if (this.blocked) return
    this.#pauseReason = reason
    this.#isolatedFailures = 0
    this.#clearCooldown()
    this.#changeAndNotify(() => this.#controller.abort(new Error('Analysis paused')))
  }

  resume(): void {
    const oldController = this.#controller
    this.#controller = new AbortController()
    this.#pauseReason = null
    this.#clearCooldown()
    this.#changeAndNotify(() => oldController.abort(new Error('Analysis restarted')))
  }

  /**
   * Runs background work. The operation receives a signal and must pass it on to its requests, so that a pause can
   * abort them.
   */
  async run<Result>(
    signal: AbortSignal | undefined,
    operation: (signal: AbortSignal) => Promise<Result>,
    { isolateFailure: failsAlone = false }: BackgroundWorkOptions = {},
  ): Promise<Result> {
    const controller = this.#controller
    const combined = combineSignals([signal, controller.signal])
    const isolatesFailure = failsAlone === 'perhaps' ? this.#isolatedFailures < MAX_ISOLATED_FAILURES : failsAlone
    try {
      combined.signal.throwIfAborted()
      const work = { policy: this, controller, isolatesFailure }
      const result = await currentWork.run(work, () => operation(combined.signal))
      combined.signal.throwIfAborted()
      if (failsAlone) this.#isolatedFailures = 0
      return result
    } catch (error) {
      if (error instanceof AiTextFailedError && failsAlone === 'perhaps') this.#isolatedFailures++
      throw error
    } finally {
      combined.release()
    }
  }

  /** Waits until background requests are no longer held back by a rate limit. */
  async wait(signal?: AbortSignal): Promise<void> {
    const combined = combineSignals([this.#getCallersController().signal, signal])
    try {
      combined.signal.throwIfAborted()
      while (this.rateLimited) await waitForRetry(this.#retryAt - Date.now(), combined.signal)
    } finally {
      combined.release()
    }
  }

  async retry<Result>(operation: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    const controller = this.#getCallersController()
    const throwIfAborted = () => {
      signal?.throwIfAborted()
      controller.signal.throwIfAborted()
    }
    const tryOnce = async () => {
      await this.wait(signal)
      try {
        return { result: await operation() }
      } catch (error) {
        throwIfAborted()
        if (!hasServiceResponded(error)) {
          await runOutsideBackgroundWork(this.#checkConnection).catch(() => {})
          throwIfAborted()
        }
        return { error }
      }
    }

    const firstAttempt = await tryOnce()
    if ('result' in firstAttempt) return firstAttempt.result as Result
    if (firstAttempt.error instanceof AiRateLimitError) this.#startCooldown(firstAttempt.error.retryAfterMs)

    const secondAttempt = await tryOnce()
    if ('result' in secondAttempt) return secondAttempt.result as Result
    const { error } = secondAttempt
    if (isCausedByText(error)) throw error
    // A rate limit has nothing to do with the text of the request.
    const canTextBeCause = !(error instanceof AiRateLimitError)
    if (canTextBeCause && currentWork.getStore()?.isolatesFailure) throw new AiTextFailedError(error)
    this.pause('service_unavailable')
    throw error
  }

  /**
   * Returns the abort controller of the background work that calls this. Work that began before a pause or a restart
   * has an older controller, which is aborted.
   */
  #getCallersController(): AbortController {
    const work = currentWork.getStore()
    return work?.policy === this ? work.controller : this.#controller
  }

  #startCooldown(retryAfterMs = 0): void {
    this.#retryAt = Math.max(this.#retryAt, Date.now() + Math.max(MIN_COOLDOWN_MS, retryAfterMs))
    this.#changeAndNotify(() => this.#startCooldownTimer())
  }

  #startCooldownTimer(): void {
    clearTimeout(this.#cooldownTimer)
    const remainingMs = this.#retryAt - Date.now()
    if (remainingMs <= 0) this.#changed.emit()
    else this.#cooldownTimer = setTimeout(() => this.#startCooldownTimer(), Math.min(remainingMs, MAX_TIMER_MS)).unref()
  }

  #clearCooldown(): void {
    clearTimeout(this.#cooldownTimer)
    this.#retryAt = 0
  }

  #changeAndNotify(change: () => void): void {
    runOutsideBackgroundWork(() => {
      change()
      this.#changed.emit()
    })
  }
}

function hasServiceResponded(error: unknown): boolean {
  const responseErrors = [AiRateLimitError, AiProviderResponseError, TinfoilProxyPlaintextError]
  return isCausedByText(error) || responseErrors.some((responseError) => error instanceof responseError)
}

export const analysisRequestPolicy = new AnalysisRequestPolicy()

/** Returns whether the calling code belongs to background work. */
export const isAnalysisRequest = () => currentWork.getStore() !== undefined

/** Runs a request. If it fails and belongs to background work, it is tried once more. */
export function retryAnalysisRequest<Result>(operation: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
  const policy = currentWork.getStore()?.policy
  return policy ? policy.retry(operation, signal) : operation()
}
