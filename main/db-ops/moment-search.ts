/** Shared by the searches of the journal: which words of a query are searched for, and in which moments. */

import type { DayKey } from '#shared/day-key.ts'
import { MOMENT_THREAD_LINK_ORIGIN } from '#shared/moment-thread-links.ts'
import { getDatabase } from '../db/connection.ts'

/** Common words that a search ignores. They are French and English, the first two languages of the search. */
const FTS_STOP_WORDS = new Set(
  `ai au aux avec ce ces cette de des du elle en est et eux il ils je la le les leur lui ma me mes moi mon nous on ou où
  par pour que qui sa se ses son sur ta te tes toi ton tu un une vos votre vous about and are for from has have how into
  its of the their them they this to was were what when where which who why with you`.split(/\s+/),
)

/** Limits a search to some moments. An empty text means no limit, like null. */
export interface MomentSearchScope {
  fromDate?: DayKey | null
  toDate?: DayKey | null
  threadId?: string | null
}

/**
 * Returns the words of a query to search for. Common words are left out, unless there are no others. Combining marks
 * (`\p{M}`) are parts of words, because they are the vowels of Indian scripts.
 */
export function queryTokens(query: string): string[] {
  const words =
    query
      .normalize('NFC')
      .toLowerCase()
      .match(/[\p{L}\p{N}][\p{L}\p{M}\p{N}]+/gu) ?? []
  const significantWords = words.filter((word) => !FTS_STOP_WORDS.has(word))
  return [...new Set((significantWords.length > 0 ? significantWords : words).flatMap(spellingVariants))]
}

/**
 * Returns all spellings under which the search index may contain a word. In Turkish, "I" is the capital of "ı", but the
 * index treats it as the capital of "i". So both letters are tried at the beginning of a word.
 */
const spellingVariants = (word: string) =>
  /^[iı]/.test(word) ? [`i${word.slice(1)}`, `ı${word.slice(1)}`] : [word, joinDots(word)]

/**
 * Replaces a letter and its separate dot below by the single character for both. Hindi, Bengali and other languages
 * have such letters. Keyboards type either form, and the search index keeps what was typed. Unicode normalization
 * always separates the dot.
 */
export const joinDots = (text: string) =>
  text.replace(/.[\u093c\u09bc\u0a3c\u0b3c]/gu, (pair) => COMPOSED_LETTERS.get(pair) ?? pair)

const COMPOSED_LETTERS = new Map(
  Array.from({ length: 0xb5e - 0x958 }, (_, place) => String.fromCharCode(0x958 + place)).map((letter) => [
    letter.normalize('NFC'),
    letter,
  ]),
)

/**
 * Returns a full-text query for texts that contain a word beginning with any of these tokens. Returns null if there are
 * no tokens.
 */
export function buildFtsMatchQuery(tokens: string[]): string | null {
  return tokens.length > 0 ? tokens.map((token) => `"${token}"*`).join(' OR ') : null
}

/** The words in the URL of every link from a moment's text to its threads. */
const LINK_WORDS = new URL(`${MOMENT_THREAD_LINK_ORIGIN}/?id`).href.match(/[a-z]+/g) ?? []

/**
 * Returns a full-text query for moments, or null if the query contains no words. A token that could match the URLs of
 * links to threads is only searched for in names and summaries.
 */
export function buildMomentFtsMatchQuery(query: string): string | null {
  const tokens = queryTokens(query)
  const isInLinks = (token: string) => LINK_WORDS.some((word) => word.startsWith(token))
  const match = tokens.map((token) => (isInLinks(token) ? `{name summary} : "${token}"*` : `"${token}"*`))
  return match.length > 0 ? match.join(' OR ') : null
}

/**
 * Returns an SQL condition for the moments of a scope. Pass the same scope to the statement as its named parameters.
 */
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

export interface MomentSearchCoverage {
  totalCount: number
  availableFrom: DayKey | null
  availableTo: DayKey | null
}

/** Returns the number of live moments in a scope, and their first and last day. */
export function getMomentSearchScopeCoverage(scope: MomentSearchScope): MomentSearchCoverage {
  return getDatabase()
    .prepare<MomentSearchScope, MomentSearchCoverage>(`
      select count(*) as totalCount, min(date) as availableFrom, max(date) as availableTo
      from moments where ${buildScopeSql(scope)}`)
    .get(scope) as MomentSearchCoverage
}
