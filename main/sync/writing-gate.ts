/** Delays sync cycles while the user is typing, since they keep the main process busy, but by three minutes at most. */

/** How long the user counts as typing after the window has reported it. */
const WRITE_ACTIVITY_TTL_MS = 8000
const WRITE_GATE_RECHECK_BUFFER_MS = 250
const MAX_SYNC_DEFERRAL_WHILE_WRITING_MS = 180_000

/** Uses `performance.now()`, since the system's clock can be set back. Sync would then wait for hours. */
export class WritingGate {
  #writingUntil = 0
  #delayedSince: number | null = null
  #timer: ReturnType<typeof setTimeout> | undefined

  /** `onDelayOver` is called when a delayed cycle may be able to start. */
  constructor(readonly onDelayOver: () => void) {}

  noteActivity(isCycleWanted: boolean): void {
    this.#writingUntil = Math.max(this.#writingUntil, performance.now() + WRITE_ACTIVITY_TTL_MS)
    if (isCycleWanted) this.#recheckLater()
  }

  /** Whether a cycle that could start now has to wait, because the user is typing. */
  shouldWait(): boolean {
    const now = performance.now()
    this.#delayedSince ??= now
    const isOver = now >= this.#writingUntil || now - this.#delayedSince >= MAX_SYNC_DEFERRAL_WHILE_WRITING_MS
    if (isOver) this.endDelay()
    else this.#recheckLater()
    return !isOver
  }

  /** Ends the delay. The three minutes begin anew for the next cycle. */
  endDelay(): void {
    this.#delayedSince = null
    clearTimeout(this.#timer)
  }

  reset(): void {
    this.endDelay()
    this.#writingUntil = 0
  }

  #recheckLater() {
    clearTimeout(this.#timer)
    const wait = Math.max(0, this.#writingUntil - performance.now()) + WRITE_GATE_RECHECK_BUFFER_MS
    this.#timer = setTimeout(this.onDelayOver, wait)
  }
}
