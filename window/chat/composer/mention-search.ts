/** Searches the journal for the items that the user can mention in a message by typing "@". */

import { format, isValid, parse, parseISO, subDays, subYears } from 'date-fns'
import { type DayKey, toDayKey } from '#shared/day-key.ts'
import { createReflectionContextHref, parseReflectionContextHref } from '#shared/reflection-context-links.ts'
import type { SearchResult } from '#shared/search.ts'
import { resolveSearchState, searchJournal } from '../../data/search.ts'
import { type SourceKind, sourceKindLabels } from '../source-links.tsx'

const MAX_SEARCH_RESULTS = 8
const MAX_RECENT_ITEMS = 5

export interface MentionResult {
  /** The URL with which the message's Markdown links to the item. */
  href: string
  kind: SourceKind
  title: string
  date: string
  dateLabel?: string | undefined
  isDraft: boolean
  excerpt?: string | undefined
}

/** A row in the "@" menu: a journal item, or a text that says why there are none. */
export type MentionSuggestion = { query: string } & ({ result: MentionResult } | { status: string })

export async function searchMentionSources(
  query: string,
  reflectionId?: string,
  contextEntryDate?: DayKey,
): Promise<MentionSuggestion[]> {
  const search = resolveSearchState({ query, debounced: query, searchType: 'all', open: true })
  const { searchTerm, hasInput, isTooShortQuery } = search
  const createStatusRow = (status: string) => [{ query, status }]
  if (isTooShortQuery) return createStatusRow('Type at least two characters to search.')
  try {
    const results = hasInput
      ? await findMatchingItems(searchTerm, reflectionId)
      : await findRecentItems(contextEntryDate, reflectionId)
    if (results.length > 0) return results.map((result) => ({ query, result }))
    return createStatusRow(hasInput ? 'No matching sources.' : 'Search for an entry, moment, thread, or chat.')
  } catch {
    return createStatusRow('Couldn’t search your journal. Try again.')
  }
}

async function findMatchingItems(searchTerm: string, reflectionId: string | undefined): Promise<MentionResult[]> {
  // If the user types a date such as "May 4" or "today", offer the entry of that day first. Otherwise, it could be
  // hidden among the many other texts that contain these words.
  const day = parseSearchDate(searchTerm)
  const [entriesOfDay, { results: matches }] = await Promise.all([
    findEntriesOfDay(day),
    searchJournal(searchTerm, { sort: 'relevance' }),
  ])
  return toMentionResults([...entriesOfDay, ...matches], reflectionId, true).slice(0, MAX_SEARCH_RESULTS)
}

/** Finds the newest items of the journal. The entry of `contextEntryDate` comes first. */
async function findRecentItems(
  contextEntryDate: DayKey | undefined,
  reflectionId: string | undefined,
): Promise<MentionResult[]> {
  const [entriesOfDay, { results: newestItems }] = await Promise.all([
    findEntriesOfDay(contextEntryDate),
    searchJournal('', { sort: 'newest' }),
  ])
  return toMentionResults([...entriesOfDay, ...newestItems], reflectionId, false).slice(0, MAX_RECENT_ITEMS)
}

async function findEntriesOfDay(day: DayKey | undefined): Promise<SearchResult[]> {
  if (!day) return []
  const { results } = await searchJournal('', { type: 'entries', fromDate: day, toDate: day, limit: 1 })
  return results
}

/** Converts search results for the menu, without the current reflection and without duplicates. */
function toMentionResults(
  searchResults: SearchResult[],
  reflectionId: string | undefined,
  withExcerpts: boolean,
): MentionResult[] {
  const resultsByHref = new Map<string, MentionResult>()
  for (const searchResult of searchResults) {
    if (searchResult.kind === 'reflection' && searchResult.id === reflectionId) continue
    const result = toMentionResult(searchResult, withExcerpts)
    if (result) resultsByHref.set(result.href, result)
  }
  return [...resultsByHref.values()]
}

/**
 * Converts a search result to an item of the "@" menu. Returns undefined if a message can't link to the result, for
 * example to a reflection without a reply.
 */
export function toMentionResult(searchResult: SearchResult, withExcerpt: boolean): MentionResult | undefined {
  const { kind, name, type, excerpt } = searchResult
  const href = createHref(searchResult)
  const isValidLink = parseReflectionContextHref(href) !== null
  if (!isValidLink) return undefined

  const date = (kind === 'reflection' && searchResult.matched_at) || searchResult.date
  const time = parseISO(date)
  const dateLabel = isValid(time) ? format(time, 'MMM d, yyyy') : undefined
  const nameOrUntitled = name || `Untitled ${sourceKindLabels[kind].toLowerCase()}`
  return {
    href,
    kind,
    title: kind === 'entry' ? (dateLabel ?? name) : nameOrUntitled,
    date,
    dateLabel,
    isDraft: kind === 'entry' && type === 'draft',
    excerpt: (withExcerpt && kind !== 'reflection' && excerpt) || undefined,
  }
}

function createHref({ kind, id, date, extra }: SearchResult): string {
  if (kind === 'entry') return createReflectionContextHref({ kind, id, date })
  if (kind !== 'reflection') return createReflectionContextHref({ kind, id })
  const messageId = (extra && 'context_message_id' in extra && extra.context_message_id) || ''
  return createReflectionContextHref({ kind, id, messageId })
}

/** The next February 29 can be up to 8 years away, as between 1896 and 1904. */
const MAX_YEARS_BETWEEN_LEAP_DAYS = 8

const DATE_FORMATS = ['yyyy-MM-dd', 'MMM d', 'MMMM d', 'MMM d yyyy', 'MMMM d yyyy']

/**
 * Returns the day for a typed date such as "yesterday", "May 4" or "2025-05-04". Without a year, it is the latest such
 * day that isn't in the future.
 */
export function parseSearchDate(text: string, now = new Date()): DayKey | undefined {
  const typed = text.trim().toLowerCase()
  if (typed === 'today') return toDayKey(now)
  if (typed === 'yesterday') return toDayKey(subDays(now, 1))

  const hasYear = /\d{4}/.test(typed)
  const maxYearsAgo = hasYear ? 0 : MAX_YEARS_BETWEEN_LEAP_DAYS
  for (let yearsAgo = 0; yearsAgo <= maxYearsAgo; yearsAgo++) {
    const day = parseDate(typed, subYears(now, yearsAgo))
    if (day && (hasYear || day <= now)) return toDayKey(day)
  }
  return undefined
}

/** Parses a typed date. If it has no year, it gets the year of `referenceDate`. */
function parseDate(typed: string, referenceDate: Date): Date | undefined {
  const typedWithoutComma = typed.replace(',', '')
  return DATE_FORMATS.map((dateFormat) => parse(typedWithoutComma, dateFormat, referenceDate)).find(isValid)
}
