/** The lines that a moment quotes word for word, at most three. */

import { insertRow, tombstoneRowsBy } from './records.ts'

/** Whoever writes new quotes deletes the old ones first. Answers the ids, in order. */
export function createQuotesForMoment(quotes: { momentId: string; contents: string[]; updatedAt: string }): string[] {
  const { momentId: moment_id, contents, updatedAt } = quotes
  return contents.map((content) => insertRow('quotes', { moment_id, content }, updatedAt))
}

export function softDeleteQuotesByMomentIds(momentIds: string[], now: string): number {
  return tombstoneRowsBy('quotes', 'moment_id', momentIds, now)
}
