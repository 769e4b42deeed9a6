/** Keeps sync, with its traffic over the journal's file, away from somebody who is typing; but not for ever. */

/** Each sign of typing counts for this long. */
const WRITE_ACTIVITY_TTL_MS = 8000
const WRITE_GATE_RECHECK_BUFFER_MS = 250
const MAX_SYNC_DEFERRAL_WHILE_WRITING_MS = 180_000

/** Measures by no clock that can be set: one that goes back by hours would keep words here for as long. */
export class WritingGate {
  #writingUntil = 0
  #heldBackSince: number | null = null
  #timer: ReturnType<typeof setTimeout> | undefined

  /** `askAgain` is called when a cycle that was held back may begin. */
  constructor(readonly askAgain: () => void) {}

  noteActivity(isCycleWanted: boolean): void {
    this.#writingUntil = Math.max(this.#writingUntil, performance.now() + WRITE_ACTIVITY_TTL_MS)
    if (isCycleWanted) this.#recheckLater()
  }

  /** Asked when a cycle is wanted and could begin. */
  holdsBack(): boolean {
    const now = performance.now()
    this.#heldBackSince ??= now
    const isOver = now >= this.#writingUntil || now - this.#heldBackSince >= MAX_SYNC_DEFERRAL_WHILE_WRITING_MS
    if (isOver) this.open()
    else this.#recheckLater()
    return !isOver
  }

  /** The next cycle is held back anew. */
  open(): void {
    this.#heldBackSince = null
    clearTimeout(this.#timer)
  }

  forget(): void {
    this.open()
    this.#writingUntil = 0
  }

  #recheckLater() {
    clearTimeout(this.#timer)
    const wait = Math.max(0, this.#writingUntil - performance.now()) + WRITE_GATE_RECHECK_BUFFER_MS
    this.#timer = setTimeout(this.askAgain, wait)
  }
}
