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
  /** The URL of the item in the message's Markdown. */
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
  const { searchTerm, hasInput, isTooShortQuery, resolvedSort } = search
  if (isTooShortQuery) return [{ query, status: 'Type at least two characters to search.' }]
  try {
    // Many texts contain "May" or "today". If the user types a date, offer the entry of that day first.
    const day = hasInput ? parseSearchDate(searchTerm) : contextEntryDate
    const [entriesOfDay, { results: matches }] = await Promise.all([
      day ? findEntryOfDay(day) : [],
      searchJournal(searchTerm, { sort: resolvedSort }),
    ])
    const results = toMentionResults([...entriesOfDay, ...matches], reflectionId, hasInput)
    if (results.length === 0) {
      return [{ query, status: hasInput ? 'No matching sources.' : 'Search for an entry, moment, thread, or chat.' }]
    }
    const limit = hasInput ? MAX_SEARCH_RESULTS : MAX_RECENT_ITEMS
    return results.slice(0, limit).map((result) => ({ query, result }))
  } catch {
    return [{ query, status: 'Couldn’t search your journal. Try again.' }]
  }
}

async function findEntryOfDay(day: DayKey): Promise<SearchResult[]> {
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
 * Converts a search result for the menu. Returns undefined if a message can't link to it, as with a reflection without
 * a reply.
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
    const referenceDate = subYears(now, yearsAgo) // `parse` takes the year from here if none was typed
    for (const dateFormat of DATE_FORMATS) {
      const day = parse(typed.replace(',', ''), dateFormat, referenceDate)
      if (isValid(day) && (hasYear || day <= now)) return toDayKey(day)
    }
  }
  return undefined
}
