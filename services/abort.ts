/**
 * Aborts work when its caller cancels it, or when it takes too long.
 *
 * Don't use `AbortSignal.any([signal, AbortSignal.timeout(ms)])` for this. In Node.js 20, such a signal may never fire
 * after a garbage collection, and the work would run for ever. `combineSignals` has its own controller and timer
 * instead.
 */

import { setMaxListeners } from 'node:events'

export interface CombinedSignal {
  signal: AbortSignal
  /** Stops the timer and removes the listeners from the original signals. Call this when the work is over. */
  release(): void
}

/** Returns a signal that fires as soon as one of the given signals fires, or after the timeout. */
export function combineSignals(
  signals: (AbortSignal | null | undefined)[],
  timeoutMs?: number,
  timeoutMessage = 'The operation was aborted due to timeout',
): CombinedSignal {
  const controller = new AbortController()
  const cleanups: (() => void)[] = []
  for (const signal of signals) {
    if (!signal) continue
    const forwardAbort = () => controller.abort(signal.reason)
    setMaxListeners(0, signal) // many listeners are normal here, so don't warn about a leak
    if (signal.aborted) forwardAbort()
    signal.addEventListener('abort', forwardAbort)
    cleanups.push(() => signal.removeEventListener('abort', forwardAbort))
  }
  if (timeoutMs !== undefined) {
    const abortWithTimeout = () => controller.abort(new DOMException(timeoutMessage, 'TimeoutError'))
    const timer = setTimeout(abortWithTimeout, timeoutMs).unref()
    cleanups.push(() => clearTimeout(timer))
  }
  return {
    signal: controller.signal,
    release() {
      for (const cleanUp of cleanups) cleanUp()
    },
  }
}

/**
 * Returns the same response, but reading its body fails as soon as the signal fires. Some `fetch` functions, such as
 * the one that decrypts responses of the AI service, ignore the signal once the headers have arrived. The signal is
 * released when the body has ended.
 */
export function abortBodyWithSignal(response: Response, { signal, release }: CombinedSignal): Response {
  if (!response.body) {
    release()
    return response
  }
  const reader = response.body.getReader()
  const body = new ReadableStream<Uint8Array>({
    start(controller) {
      const abortBody = () => {
        release()
        controller.error(signal.reason)
        reader.cancel(signal.reason).catch(() => {})
      }
      if (signal.aborted) abortBody()
      else signal.addEventListener('abort', abortBody, { once: true })
    },
    async pull(controller) {
      try {
        const { done, value } = await reader.read()
        if (signal.aborted) return
        if (!done) return controller.enqueue(value)
        release()
        controller.close()
      } catch (error) {
        release()
        controller.error(error)
      }
    },
    cancel(reason) {
      release()
      return reader.cancel(reason)
    },
  })
  return new Response(body, response)
}

/**
 * Returns the result of the work. Rejects as soon as the signal fires, even if the work itself ignores the signal and
 * continues.
 */
export async function rejectOnAbort<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  let rejectWithReason = () => {}
  const aborted = new Promise<never>((_resolve, reject) => {
    rejectWithReason = () => reject(signal.reason)
    if (signal.aborted) rejectWithReason()
    else signal.addEventListener('abort', rejectWithReason)
  })
  try {
    return await Promise.race([aborted, work])
  } finally {
    signal.removeEventListener('abort', rejectWithReason)
  }
}

/** The longest delay that `setTimeout` supports, about 25 days. With a longer delay, it fires at once. */
export const MAX_TIMER_MS = 2 ** 31 - 1

/** Waits for `delayMs`, which may be longer than `MAX_TIMER_MS`. Rejects as soon as the signal fires. */
export async function waitForRetry(delayMs: number, signal?: AbortSignal): Promise<void> {
  const retryAt = Date.now() + delayMs
  do {
    await sleep(Math.min(retryAt - Date.now(), MAX_TIMER_MS), signal)
  } while (Date.now() < retryAt)
}

function sleep(delayMs: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(signal.reason)
    const stopWaiting = () => {
      clearTimeout(timer)
      reject(signal?.reason)
    }
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', stopWaiting)
      resolve()
    }, delayMs)
    signal?.addEventListener('abort', stopWaiting, { once: true })
  })
}
