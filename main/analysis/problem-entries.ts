/**
 * Keeps track of entries whose text may make the AI service fail. They are only analysed after all other entries, and
 * one at a time, so that a single text can't block the others.
 */
export class ProblemEntries {
  /** Entries that were being analysed when the service failed. The latest are at the end. */
  readonly #interruptedIds = new Set<string>()
  /**
   * Entries whose analysis failed, and was then started again by the user. If it fails once more, the other entries are
   * still analysed.
   */
  readonly #retriedIds = new Set<string>()
  /** Whether an entry was analysed successfully since the last failure. If not, the failure may be an outage. */
  #hasRecentSuccess = false

  addInterrupted(entryIds: string[]): void {
    for (const entryId of entryIds) {
      this.#interruptedIds.delete(entryId) // an id that is already in the set moves to the end
      this.#interruptedIds.add(entryId)
    }
    this.#hasRecentSuccess = false
  }

  addRetried(entryId: string): void {
    this.#retriedIds.add(entryId)
  }

  noteSuccess(): void {
    this.#hasRecentSuccess = true
  }

  /** Call this when an entry is done or was removed from the queue. */
  remove(entryId: string): void {
    this.#interruptedIds.delete(entryId)
    this.#retriedIds.delete(entryId)
  }

  /** Removes an entry whose analysis has failed. Returns whether the user had started this analysis as a retry. */
  removeFailed(entryId: string): boolean {
    const wasRetried = this.#retriedIds.has(entryId)
    this.remove(entryId)
    this.#hasRecentSuccess = false
    return wasRetried
  }

  /**
   * Returns whether a failed request for this entry should leave other work running, because the entry's text is
   * probably the cause.
   */
  shouldIsolateFailure(entryId: string): boolean {
    return this.#retriedIds.has(entryId) || (this.#hasRecentSuccess && this.#interruptedIds.has(entryId))
  }

  /** Returns the entries that can start now: all entries without known problems, or else a single problem entry. */
  selectStartable<Entry extends { entryId: string }>(entries: Entry[]): Entry[] {
    const problemIds = [...this.#interruptedIds, ...this.#retriedIds]
    const entriesWithoutProblems = entries.filter(({ entryId }) => !problemIds.includes(entryId))
    if (entriesWithoutProblems.length > 0) return entriesWithoutProblems
    const nextId = problemIds.find((id) => entries.some(({ entryId }) => entryId === id))
    return entries.filter(({ entryId }) => entryId === nextId)
  }
}
