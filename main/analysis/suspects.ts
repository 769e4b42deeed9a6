/**
 * Which entries the AI service may fail at by themselves, so that one strange text holds up no other day. They wait until all
 * others are done, and then follow one by one.
 */
export class Suspects {
  /** Those that were under way when the service failed, the last ones at the end. */
  readonly #underWay = new Set<string>()
  /** Entries that stood as failed and are tried again. Should they fail again, nobody else has to wait. */
  readonly #retried = new Set<string>()
  /** Whether the service has answered for an entry since. In an outage it has not, and no text is to blame. */
  #hasAnswered = false

  serviceFailedAt(entryIds: string[]): void {
    for (const entryId of entryIds) {
      this.#underWay.delete(entryId)
      this.#underWay.add(entryId)
    }
    this.#hasAnswered = false
  }

  serviceAnswered(): void {
    this.#hasAnswered = true
  }

  expectFailure(entryId: string): void {
    this.#retried.add(entryId)
  }

  /** It is done, or gone. */
  acquit(entryId: string): void {
    this.#underWay.delete(entryId)
    this.#retried.delete(entryId)
  }

  /** Answers whether that was expected. */
  failed(entryId: string): boolean {
    const wasExpected = this.#retried.has(entryId)
    this.acquit(entryId)
    this.#hasAnswered = false
    return wasExpected
  }

  failsAlone(entryId: string): boolean {
    return this.#retried.has(entryId) || (this.#hasAnswered && this.#underWay.has(entryId))
  }

  /** Which of these may begin now. */
  next<Entry extends { entryId: string }>(entries: Entry[]): Entry[] {
    const last = new Set([...this.#underWay, ...this.#retried])
    const others = entries.filter(({ entryId }) => !last.has(entryId))
    if (others.length > 0) return others
    const first = [...last].find((id) => entries.some(({ entryId }) => entryId === id))
    return entries.filter(({ entryId }) => entryId === first)
  }
}
