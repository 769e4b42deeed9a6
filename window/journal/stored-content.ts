import type { Entry } from '#shared/entries.ts'

export const EMPTY_CONTENT = '[]'

/**
 * Remembers which content the journal has stored for a day, so that two versions of its text can be merged: a merge
 * needs the version on which both are based.
 */
export class StoredContent {
  /** The content that the journal returned last. */
  content: string | null = null
  /** Contents that were sent to the journal and not confirmed yet. Any of them may have been stored nevertheless. */
  #unconfirmedContents: string[] = []

  handleSent(content: string): void {
    this.#unconfirmedContents.push(content)
  }

  /**
   * Call this when the journal has saved the content. The journal responds to the saves in their order, so this content
   * and all earlier ones are removed from the unconfirmed contents.
   */
  handleConfirmed(content: string, entry: Entry | null): void {
    const answeredCount = this.#unconfirmedContents.indexOf(content) + 1
    this.#unconfirmedContents = this.#unconfirmedContents.slice(answeredCount)
    this.content = entry?.content ?? null
  }

  /**
   * Call this when the journal has refused the content. Earlier contents stay unconfirmed, because the journal may have
   * stored them.
   */
  handleRejected(content: string): void {
    const index = this.#unconfirmedContents.lastIndexOf(content)
    if (index !== -1) this.#unconfirmedContents.splice(index, 1)
  }

  /**
   * Returns the content on which the stored entry and this page's text are both based. If the journal has stored what
   * this page sent, but the response was lost, this is the stored content itself.
   */
  findMergeBase(entry: Entry | null): string {
    const storedContent = entry?.content ?? EMPTY_CONTENT
    const wasSentByPage = this.#unconfirmedContents.includes(storedContent)
    return wasSentByPage ? storedContent : (this.content ?? EMPTY_CONTENT)
  }
}
