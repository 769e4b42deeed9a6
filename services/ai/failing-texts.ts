import { AiTextFailedError, isCausedByText } from './errors.ts'

const FIRST_WAIT_MS = 60_000

/**
 * Remembers the texts for which requests to the AI service have failed, and when each text may be sent again. The
 * service may only have been down, so every text is tried again. The first retry may follow at once, the second after
 * one minute, and each later one after twice the previous wait. A text is identified by a key, such as the id of its
 * moment.
 */
export class FailingTexts {
  readonly #postponements = new Map<string, { waitMs: number; until: number }>()

  isPostponed(key: string): boolean {
    return Date.now() < (this.#postponements.get(key)?.until ?? 0)
  }

  /**
   * Returns the `isolateFailure` option for a request with these texts. The option is `true` if requests have failed
   * before for each of the texts. Then the texts are probably the cause, so another failure doesn't pause other work.
   * Otherwise the option is "perhaps", because the service may be down.
   */
  getFailureIsolation(...keys: string[]): true | 'perhaps' {
    return keys.every((key) => this.#postponements.has(key)) || 'perhaps'
  }

  /**
   * Call this when a request with this text has failed. Returns how many milliseconds to wait before the text is sent
   * again. The result is infinite if the service responded, but the response can't be used.
   */
  recordFailure(error: unknown, key: string): number {
    if (!(error instanceof AiTextFailedError)) return isCausedByText(error) ? Number.POSITIVE_INFINITY : FIRST_WAIT_MS
    const last = this.#postponements.get(key)
    const waitMs = last ? Math.max(FIRST_WAIT_MS, 2 * last.waitMs) : 0
    this.#postponements.set(key, { waitMs, until: Date.now() + waitMs })
    return waitMs
  }
}
