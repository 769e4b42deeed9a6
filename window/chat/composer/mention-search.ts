/** What "@" offers in a message: items of the journal that the AI can be pointed to. */

import { format, isValid, parse, parseISO, subDays, subYears } from 'date-fns'
import { type DayKey, toDayKey } from '#shared/day-key.ts'
import { createReflectionContextHref, parseReflectionContextHref } from '#shared/reflection-context-links.ts'
import type { SearchResult } from '#shared/search.ts'
import { resolveSearchState, searchJournal } from '../../data/search.ts'
import { type SourceKind, sourceKindLabels } from '../source-links.tsx'

const MAX_FOUND = 8
const MAX_RECENT = 5

export interface MentionResult {
  /** The link that a message holds. */
  href: string
  kind: SourceKind
  title: string
  date: string
  dateLabel?: string | undefined
  isDraft: boolean
  excerpt?: string | undefined
}

/** A source, or one line that says why there is none. */
export type MentionSuggestion = { query: string } & ({ result: MentionResult } | { status: string })

export async function searchMentionSources(
  query: string,
  reflectionId?: string,
  contextEntryDate?: DayKey,
): Promise<MentionSuggestion[]> {
  const search = resolveSearchState({ query, debounced: query, searchType: 'all', open: true })
  const { searchTerm: term, hasInput, resolvedSort: sort } = search
  const say = (status: string) => [{ query, status }]
  if (search.isTooShortQuery) return say('Type at least two characters to search.')
  try {
    // Many moments hold "May" or "today", but whoever types a date means its day.
    const day = hasInput ? parseSearchDate(term) : contextEntryDate
    const [ofDay, found] = await Promise.all([
      day ? findEntry(day) : [],
      searchJournal(term, { sort }).then(({ results }) => results),
    ])

    const results = new Map<string, MentionResult>()
    for (const candidate of [...ofDay, ...found]) {
      if (candidate.kind === 'reflection' && candidate.id === reflectionId) continue
      const result = toMentionResult(candidate, hasInput)
      if (result) results.set(result.href, result)
    }
    if (results.size === 0) {
      return say(hasInput ? 'No matching sources.' : 'Search for an entry, moment, thread, or chat.')
    }
    return [...results.values()].slice(0, hasInput ? MAX_FOUND : MAX_RECENT).map((result) => ({ query, result }))
  } catch {
    return say('Couldn’t search your journal. Try again.')
  }
}

async function findEntry(day: DayKey): Promise<SearchResult[]> {
  const { results } = await searchJournal('', { type: 'entries', fromDate: day, toDate: day, limit: 1 })
  return results
}

/** Nothing for what no link can lead to, such as a reflection without an answer. */
export function toMentionResult(found: SearchResult, withExcerpt: boolean): MentionResult | undefined {
  const { kind, id, name, type, excerpt, extra } = found
  const messageId = (extra && 'context_message_id' in extra && extra.context_message_id) || ''
  const href = createReflectionContextHref(
    kind === 'entry' ? { kind, id, date: found.date } : kind === 'reflection' ? { kind, id, messageId } : { kind, id },
  )
  if (!parseReflectionContextHref(href)) return undefined

  const date = (kind === 'reflection' && found.matched_at) || found.date
  const time = parseISO(date)
  const dateLabel = isValid(time) ? format(time, 'MMM d, yyyy') : undefined
  const untitled = `Untitled ${sourceKindLabels[kind].toLowerCase()}`
  return {
    href,
    kind,
    title: kind === 'entry' ? (dateLabel ?? name) : name || untitled,
    date,
    dateLabel,
    isDraft: kind === 'entry' && type === 'draft',
    excerpt: (withExcerpt && kind !== 'reflection' && excerpt) || undefined,
  }
}

/** So many years can lie between two days called February 29. */
const LONGEST_LEAP = 8

const DATE_FORMATS = ['yyyy-MM-dd', 'MMM d', 'MMMM d', 'MMM d yyyy', 'MMMM d yyyy']

/** The day that somebody means by "yesterday", "May 4" or "2025-05-04". Without a year it is the last one that has been. */
export function parseSearchDate(text: string, now = new Date()): DayKey | undefined {
  const typed = text.trim().toLowerCase()
  if (typed === 'today') return toDayKey(now)
  if (typed === 'yesterday') return toDayKey(subDays(now, 1))
  const hasYear = /\d{4}/.test(typed)
  const years = Array.from({ length: hasYear ? 1 : LONGEST_LEAP + 1 }, (_, ago) => subYears(now, ago))
  const day = years
    .flatMap((year) => DATE_FORMATS.map((pattern) => parse(typed.replace(',', ''), pattern, year)))
    .find((day) => isValid(day) && (hasYear || day <= now))
  return day && toDayKey(day)
}
