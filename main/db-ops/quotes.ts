/** Stores the quotes of a moment: up to three passages, copied word for word from the entry. */

import { insertRow, tombstoneRowsBy } from './records.ts'

interface NewQuotes {
  momentId: string
  contents: string[]
  updatedAt: string
}

/** Adds quotes to a moment and returns their ids. Delete the old quotes first. */
export function createQuotesForMoment({ momentId, contents, updatedAt }: NewQuotes): string[] {
  return contents.map((content) => insertRow('quotes', { moment_id: momentId, content }, updatedAt))
}

export function softDeleteQuotesByMomentIds(momentIds: string[], now: string): number {
  return tombstoneRowsBy('quotes', 'moment_id', momentIds, now)
}
