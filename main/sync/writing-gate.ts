/** Delays sync cycles while the user is typing, because a cycle keeps the main process busy. */

/** How long the user counts as typing after the window has reported it. */
const WRITE_ACTIVITY_TTL_MS = 8000
const WRITE_GATE_RECHECK_BUFFER_MS = 250
const MAX_SYNC_DEFERRAL_WHILE_WRITING_MS = 180_000

export class WritingGate {
  /**
   * The value of `performance.now()` until which the user counts as typing. With `Date.now()`, cycles would be delayed
   * for hours if the system's clock were set back.
   */
  #writingUntil = 0
  #delayedSince: number | null = null
  #recheckTimer: ReturnType<typeof setTimeout> | undefined

  /** `onRecheck` is called when the user may have stopped typing. It has to check again whether a cycle can start. */
  constructor(readonly onRecheck: () => void) {}

  /** Call this when the user is typing. `isCycleWaiting` says whether a cycle has to start when the user stops. */
  noteActivity(isCycleWaiting: boolean): void {
    this.#writingUntil = Math.max(this.#writingUntil, performance.now() + WRITE_ACTIVITY_TTL_MS)
    if (isCycleWaiting) this.#recheckLater()
  }

  /** Returns whether a cycle has to wait, because the user is typing. If so, `onRecheck` is called later. */
  shouldWait(): boolean {
    const now = performance.now()
    this.#delayedSince ??= now
    const isUserTyping = now < this.#writingUntil
    const hasWaitedTooLong = now - this.#delayedSince >= MAX_SYNC_DEFERRAL_WHILE_WRITING_MS
    if (isUserTyping && !hasWaitedTooLong) {
      this.#recheckLater()
      return true
    }
    this.endDelay()
    return false
  }

  /** Ends the delay of the waiting cycle. The next cycle can again be delayed by up to three minutes. */
  endDelay(): void {
    this.#delayedSince = null
    clearTimeout(this.#recheckTimer)
  }

  reset(): void {
    this.endDelay()
    this.#writingUntil = 0
  }

  #recheckLater() {
    clearTimeout(this.#recheckTimer)
    const remainingMs = Math.max(0, this.#writingUntil - performance.now())
    this.#recheckTimer = setTimeout(this.onRecheck, remainingMs + WRITE_GATE_RECHECK_BUFFER_MS)
  }
}
