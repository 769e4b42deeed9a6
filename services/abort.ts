/**
 * Ending work when its caller gives up or its time is over.
 *
 * Node.js 20 forgets what `AbortSignal.any([signal, AbortSignal.timeout(ms)])` joined at the next garbage collection, and the
 * work then lasts for ever. So a signal here has a controller and a timer of its own.
 */

import { setMaxListeners } from 'node:events'

export interface CombinedSignal {
  signal: AbortSignal
  /** To be called when the work is over: what was joined may live much longer. */
  end(): void
}

/** One signal that fires with the first of these, or when the time is over. */
export function combineSignals(
  signals: (AbortSignal | null | undefined)[],
  timeoutMs?: number,
  timeoutText = 'The operation was aborted due to timeout',
): CombinedSignal {
  const controller = new AbortController()
  const listeners = signals.flatMap((signal) => {
    if (!signal) return []
    const pass = () => controller.abort(signal.reason)
    setMaxListeners(0, signal) // however much work follows one signal, it is no leak
    if (signal.aborted) pass()
    signal.addEventListener('abort', pass)
    return [() => signal.removeEventListener('abort', pass)]
  })
  const giveUp = () => controller.abort(new DOMException(timeoutText, 'TimeoutError'))
  const timer = timeoutMs === undefined ? undefined : setTimeout(giveUp, timeoutMs)
  timer?.unref()
  return {
    signal: controller.signal,
    end() {
      clearTimeout(timer)
      for (const stopListening of listeners) stopListening()
    },
  }
}

/**
 * A response whose body obeys the signal to its last byte, and ends it there. What decrypts an answer, for one, forgets every
 * signal once the headers have come.
 */
export function abortBodyWithSignal(response: Response, { signal, end }: CombinedSignal): Response {
  if (!response.body) {
    end()
    return response
  }
  const reader = response.body.getReader()
  const body = new ReadableStream<Uint8Array>({
    start(controller) {
      const giveUp = () => {
        end()
        controller.error(signal.reason)
        reader.cancel(signal.reason).catch(() => {})
      }
      if (signal.aborted) giveUp()
      else signal.addEventListener('abort', giveUp, { once: true })
    },
    async pull(controller) {
      try {
        const { done, value } = await reader.read()
        if (signal.aborted) return
        if (!done) return controller.enqueue(value)
        end()
        controller.close()
      } catch (error) {
        end()
        controller.error(error)
      }
    },
    cancel(reason) {
      end()
      return reader.cancel(reason)
    },
  })
  return new Response(body, response)
}

/** What the work answers, or the signal's reason as soon as it fires, whether the work heeds it or not. */
export async function rejectOnAbort<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  let giveUp = () => {}
  const aborted = new Promise<never>((_resolve, reject) => {
    giveUp = () => reject(signal.reason)
    if (signal.aborted) giveUp()
    else signal.addEventListener('abort', giveUp)
  })
  try {
    return await Promise.race([aborted, work])
  } finally {
    signal.removeEventListener('abort', giveUp)
  }
}

/** A timer for longer than this fires at once. */
export const MAX_TIMER_MS = 2 ** 31 - 1

export async function waitForRetry(delayMs: number, signal?: AbortSignal): Promise<void> {
  const until = Date.now() + delayMs
  do {
    await sleep(Math.min(until - Date.now(), MAX_TIMER_MS), signal)
  } while (Date.now() < until)
}

function sleep(delayMs: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(signal.reason)
    const giveUp = () => {
      clearTimeout(timer)
      reject(signal?.reason)
    }
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', giveUp)
      resolve()
    }, delayMs)
    signal?.addEventListener('abort', giveUp, { once: true })
  })
}
