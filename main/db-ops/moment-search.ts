/** What the searches of the journal have in common: which words count, and among which moments they are looked for. */
import type { DayKey } from '#shared/day-key.ts'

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
