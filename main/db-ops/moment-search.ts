/** Finds moments by their words. The same parts of a search serve the journal's other searches. */

import type { MomentRow } from '#db/records/memory.ts'
import type { DayKey } from '#shared/day-key.ts'
import { db } from '../db/connection.ts'

/** Words that say nothing about a moment, in the two languages that the index was first made for. */
const FTS_STOP_WORDS = new Set(
  `ai au aux avec ce ces cette de des du elle en est et eux il ils je la le les leur lui ma me mes moi mon nous on ou où
  par pour que qui sa se ses son sur ta te tes toi ton tu un une vos votre vous about and are for from has have how into
  its of the their them they this to was were what when where which who why with you`.split(/\s+/),
)

/** An empty value is as good as none. */
export interface MomentSearchScope {
  fromDate?: DayKey | null
  toDate?: DayKey | null
  threadId?: string | null
}

export type FoundMoment = Pick<MomentRow, 'id' | 'entry_id' | 'name' | 'summary' | 'date'>

export interface FoundMoments {
  moments: FoundMoment[]
  /** Of all that were found, not only of this page. */
  totalCount: number
  availableFrom: DayKey | null
  availableTo: DayKey | null
}

export function queryTokens(query: string): string[] {
  const words =
    query
      .normalize('NFC')
      .toLowerCase()
      .match(/[\p{L}\p{N}]{2,}/gu) ?? []
  const telling = words.filter((word) => !FTS_STOP_WORDS.has(word))
  return [...new Set(telling.length > 0 ? telling : words)]
}

/** Any moment with a word that begins like one of the query's. Null when the query has no word to look for. */
export function buildMomentFtsMatchQuery(query: string): string | null {
  const tokens = queryTokens(query)
  return tokens.length > 0 ? tokens.map((token) => `"${token}"*`).join(' OR ') : null
}

/** To follow `where`, bound to the scope itself. */
export function buildScopeSql({ fromDate, toDate, threadId }: MomentSearchScope): string {
  const conditions = ['moments.deleted_at is null']
  if (fromDate) conditions.push('moments.date >= @fromDate')
  if (toDate) conditions.push('moments.date <= @toDate')
  if (threadId) {
    conditions.push(
      'moments.id in (select moment_id from relations where thread_id = @threadId and deleted_at is null)',
    )
  }
  return conditions.join(' and ')
}

/** Best match first: a word in the name weighs more than one in the summary, and that more than one in the text. */
export function findMomentsByFts(
  query: string,
  { limit, offset = 0, ...scope }: MomentSearchScope & { limit: number; offset?: number },
): FoundMoments {
  const match = buildMomentFtsMatchQuery(query)
  const found = match ? rankMomentsByFts(match, scope) : []
  const page = found.slice(Math.max(0, offset)).slice(0, limit)
  const days = found.map(({ date }) => date).sort()
  return {
    moments: readInOrder(page.map(({ id }) => id)),
    totalCount: found.length,
    availableFrom: days[0] ?? null,
    availableTo: days.at(-1) ?? null,
  }
}

/** Without names and summaries, since a common word is in thousands of moments. */
function rankMomentsByFts(match: string, scope: MomentSearchScope): Pick<MomentRow, 'id' | 'date'>[] {
  return db()
    .prepare<MomentSearchScope & { match: string }, Pick<MomentRow, 'id' | 'date'>>(`
      select moments.id, date from moments_fts join moments on moments.rowid = moments_fts.rowid
      where moments_fts match @match and ${buildScopeSql(scope)}
      order by bm25(moments_fts, 8.0, 4.0, 1.0), date desc, moments.id`)
    .all({ ...scope, match })
}

function readInOrder(ids: string[]): FoundMoment[] {
  return db()
    .prepare<[string], FoundMoment>(`
      select moments.id, entry_id, name, summary, date from json_each(?) as wanted
      join moments on moments.id = wanted.value order by wanted.key`)
    .all(JSON.stringify(ids))
}
