import { AiTextFailedError, isUnusableAnswer } from './errors.ts'

const FIRST_WAIT_MS = 60_000

/**
 * Texts at which the service failed. That may have been an outage, so none is given up: after its second failure a text is left
 * alone for a minute, and then for twice as long each time.
 */
export class FailingTexts {
  readonly #waits = new Map<string, { waitMs: number; until: number }>()

  isWaiting(text: string): boolean {
    return Date.now() < (this.#waits.get(text)?.until ?? 0)
  }

  /** The first failure may be the first that is heard of an outage. Later ones pause nothing. */
  failsAlone(...texts: string[]): true | 'perhaps' {
    return texts.every((text) => this.#waits.has(text)) || 'perhaps'
  }

  /**
   * How long the text is left alone now, and nothing waits for it: for ever when the service did answer, but with nothing that
   * can be used, and not at all after its first trouble with the text.
   */
  waitAfter(error: unknown, text: string): number {
    if (!(error instanceof AiTextFailedError)) return isUnusableAnswer(error) ? Number.POSITIVE_INFINITY : FIRST_WAIT_MS
    const last = this.#waits.get(text)
    const waitMs = last ? Math.max(FIRST_WAIT_MS, 2 * last.waitMs) : 0
    this.#waits.set(text, { waitMs, until: Date.now() + waitMs })
    return waitMs
  }
}
