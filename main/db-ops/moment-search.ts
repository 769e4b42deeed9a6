/** What the searches of the journal have in common: which words count, and among which moments they are looked for. */

import type { DayKey } from '#shared/day-key.ts'
import { MOMENT_THREAD_LINK_ORIGIN } from '#shared/moment-thread-links.ts'
import { getDatabase } from '../db/connection.ts'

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

/** Marks belong to the words, since they are the vowels of Indian scripts. */
export function queryTokens(query: string): string[] {
  const words =
    query
      .normalize('NFC')
      .toLowerCase()
      .match(/[\p{L}\p{N}][\p{L}\p{M}\p{N}]+/gu) ?? []
  const telling = words.filter((word) => !FTS_STOP_WORDS.has(word))
  return [...new Set((telling.length > 0 ? telling : words).flatMap(spellings))]
}

/** In Turkish, "Isparta" begins with the capital of ı, and for the index it is that of i. */
const spellings = (word: string) =>
  /^[iı]/.test(word) ? [`i${word.slice(1)}`, `ı${word.slice(1)}`] : [word, joinDots(word)]

/**
 * Letters with a dot below, as Bengali and Hindi have them, are one sign on some keyboards and two on others. Normalising
 * always parts them, and the index keeps them as they came.
 */
export const joinDots = (text: string) =>
  text.replace(/.[\u093c\u09bc\u0a3c\u0b3c]/gu, (pair) => DOTTED.get(pair) ?? pair)

const DOTTED = new Map(
  Array.from({ length: 0xb5e - 0x958 }, (_, place) => String.fromCharCode(0x958 + place)).map((letter) => [
    letter.normalize('NFC'),
    letter,
  ]),
)

/** Any text with a word that begins like one of these. Null without any. */
export function buildFtsMatchQuery(tokens: string[]): string | null {
  return tokens.length > 0 ? tokens.map((token) => `"${token}"*`).join(' OR ') : null
}

/** The words that stand in every link from a moment's text to its threads. */
const LINK_WORDS = new URL(`${MOMENT_THREAD_LINK_ORIGIN}/?id`).href.match(/[a-z]+/g) ?? []

/** The same for moments. What could begin a word of their links is looked for in names and summaries only. */
export function buildMomentFtsMatchQuery(query: string): string | null {
  const tokens = queryTokens(query)
  const isInLinks = (token: string) => LINK_WORDS.some((word) => word.startsWith(token))
  const match = tokens.map((token) => (isInLinks(token) ? `{name summary} : "${token}"*` : `"${token}"*`))
  return match.length > 0 ? match.join(' OR ') : null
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

export interface MomentSearchCoverage {
  totalCount: number
  availableFrom: DayKey | null
  availableTo: DayKey | null
}

/** All live moments of a scope, found by a query or not. */
export function getMomentSearchScopeCoverage(scope: MomentSearchScope): MomentSearchCoverage {
  return getDatabase()
    .prepare<MomentSearchScope, MomentSearchCoverage>(`
      select count(*) as totalCount, min(date) as availableFrom, max(date) as availableTo
      from moments where ${buildScopeSql(scope)}`)
    .get(scope) as MomentSearchCoverage
}
