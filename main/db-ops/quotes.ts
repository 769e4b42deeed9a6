/** Stores the quotes of a moment: up to three passages, copied word for word from the entry. */

import { insertRow, tombstoneRowsBy } from './records.ts'

/** Adds quotes to a moment and returns their ids. Delete the old quotes first. */
export function createQuotesForMoment(quotes: { momentId: string; contents: string[]; updatedAt: string }): string[] {
  const { momentId: moment_id, contents, updatedAt } = quotes
  return contents.map((content) => insertRow('quotes', { moment_id, content }, updatedAt))
}

export function softDeleteQuotesByMomentIds(momentIds: string[], now: string): number {
  return tombstoneRowsBy('quotes', 'moment_id', momentIds, now)
}
