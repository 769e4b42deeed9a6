/** Used by all searches of the journal. Decides which words of a query are searched for, and in which moments. */

import type { DayKey } from '#shared/day-key.ts'
import { MOMENT_THREAD_LINK_ORIGIN } from '#shared/moment-thread-links.ts'
import { getDatabase } from '../db/connection.ts'

/** Common words that a search ignores. They are French and English, the first two languages of the search. */
const FTS_STOP_WORDS = new Set(
  `ai au aux avec ce ces cette de des du elle en est et eux il ils je la le les leur lui ma me mes moi mon nous on ou où
  par pour que qui sa se ses son sur ta te tes toi ton tu un une vos votre vous about and are for from has have how into
  its of the their them they this to was were what when where which who why with you`.split(/\s+/),
)

/** Limits a search to some moments. A field that is null or an empty string doesn't limit the search. */
export interface MomentSearchScope {
  fromDate?: DayKey | null
  toDate?: DayKey | null
  threadId?: string | null
}

/** Returns the words that a search looks for. Common words of the query are left out, unless it contains no others. */
export function queryTokens(query: string): string[] {
  const words = query.normalize('NFC').toLowerCase().match(WORDS) ?? []
  const significantWords = words.filter((word) => !FTS_STOP_WORDS.has(word))
  const searchedWords = significantWords.length > 0 ? significantWords : words
  return [...new Set(searchedWords.flatMap(spellingVariants))]
}

/**
 * Matches words of at least two characters. Combining marks (`\p{M}`) are part of a word, because Indian scripts use
 * them for vowels.
 */
const WORDS = /[\p{L}\p{N}][\p{L}\p{M}\p{N}]+/gu

/**
 * Returns all spellings under which the search index may contain a word. In Turkish, "I" is the capital of "ı", but the
 * index treats it as the capital of "i". So both letters are tried at the beginning of a word.
 */
function spellingVariants(word: string): string[] {
  const beginsWithI = word.startsWith('i') || word.startsWith('ı')
  if (!beginsWithI) return [word, composeDottedLetters(word)]
  const rest = word.slice(1)
  return [`i${rest}`, `ı${rest}`]
}

/**
 * Joins letters and the separate dot below them into one character. Hindi, Bengali and other languages have such
 * letters. Keyboards type either form, and the search index keeps what was typed. Unicode normalization can't be used,
 * because it always separates the dot.
 */
export function composeDottedLetters(text: string): string {
  return text.replace(LETTERS_WITH_SEPARATE_DOT, (pair) => COMPOSED_LETTERS.get(pair) ?? pair)
}

/** A letter and its separate dot below, as in Hindi, Bengali, Punjabi and Odia. */
const LETTERS_WITH_SEPARATE_DOT = /.[\u093c\u09bc\u0a3c\u0b3c]/gu

/**
 * In some Indian scripts, a letter with a dot below can be written as two characters or as one. This maps the two
 * characters to the single one. The loop goes through the Unicode range that contains these single characters.
 */
const COMPOSED_LETTERS = new Map<string, string>()
for (let code = 0x958; code < 0xb5e; code++) {
  const letter = String.fromCharCode(code)
  COMPOSED_LETTERS.set(letter.normalize('NFC'), letter)
}

/**
 * Returns a full-text query for texts with a word that begins with any of these tokens, or null if there are no tokens.
 */
export function buildFtsMatchQuery(tokens: string[]): string | null {
  return tokens.length > 0 ? tokens.map((token) => `"${token}"*`).join(' OR ') : null
}

/**
 * Words such as "https" that are in the URL of every link to a thread. A search for them in the texts of moments would
 * find all moments with links.
 */
const LINK_WORDS = new URL(`${MOMENT_THREAD_LINK_ORIGIN}/?id`).href.match(/[a-z]+/g) ?? []

/**
 * Turns the user's query into a full-text query for moments, or returns null if it contains no words. The texts of
 * moments contain the URLs of links to threads. A word that could match these URLs is therefore only searched for in
 * names and summaries.
 */
export function buildMomentFtsMatchQuery(query: string): string | null {
  const conditions = queryTokens(query).map((token) => {
    const wouldMatchEveryLink = LINK_WORDS.some((word) => word.startsWith(token))
    const searchedColumns = wouldMatchEveryLink ? '{name summary} : ' : ''
    return `${searchedColumns}"${token}"*`
  })
  return conditions.length > 0 ? conditions.join(' OR ') : null
}

/**
 * Returns an SQL condition for the moments of a scope. It contains named parameters such as `@fromDate`, so pass the
 * scope to the statement as well.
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

export function getMomentSearchScopeCoverage(scope: MomentSearchScope): MomentSearchCoverage {
  return getDatabase()
    .prepare<MomentSearchScope, MomentSearchCoverage>(`
      select count(*) as totalCount, min(date) as availableFrom, max(date) as availableTo
      from moments where ${buildScopeSql(scope)}`)
    .get(scope) as MomentSearchCoverage
}
