import { setImmediate as nextTurn } from 'node:timers/promises'
import type { DayKey } from '#shared/day-key.ts'
import { getDatabase } from '../db/connection.ts'
import { dateScopeSql, RANK, type SearchHit, type SearchRequest, selectPageHits } from './request.ts'
import { createSearchPattern } from './search-pattern.ts'

/** The number of entries to search before the main process can handle other events. */
const DAYS_PER_BATCH = 200

/**
 * Finds entries by their date or text. There is no index of the text, so the entries are searched one by one, until
 * there are enough results.
 */
export async function findMatchingEntries(request: SearchRequest): Promise<SearchHit[]> {
  const pattern = createSearchPattern(escapeForJson(request.term))
  const days = getDaysToSearch(request)
  const hits: SearchHit[] = []
  for (let start = 0; start < days.length; start += DAYS_PER_BATCH) {
    const batch = days.slice(start, start + DAYS_PER_BATCH)
    if (isPageComplete([...request.known, ...hits], batch[0] as DayKey, request)) break
    hits.push(...findEntriesOfDays(batch, request.term, pattern))
    await nextTurn()
  }
  return hits
}

/** Returns the days whose entries can be on this page of results or a later one, in the order of the results. */
function getDaysToSearch(request: SearchRequest): DayKey[] {
  const order = request.sort === 'oldest' ? 'asc' : 'desc'
  const scope = dateScopeSql('entry_date', request)
  const days = getDatabase()
    .prepare<object, DayKey>(
      `select entry_date from entries where deleted_at is null and ${scope} order by entry_date ${order}`,
    )
    .pluck()
    .all(request)
  return removeDaysOfEarlierPages(days, request)
}

function removeDaysOfEarlierPages(days: DayKey[], { sort, after }: SearchRequest): DayKey[] {
  // If the results are sorted by relevance, the entries come after all matching names, moments and messages. If the
  // previous page ended with a name, a moment or a message, no entry has been shown yet.
  const wereEntriesShown = after && (sort !== 'relevance' || after.relevanceRank === RANK.entry)
  if (!wereEntriesShown) return days
  const lastShownDay = after.date.slice(0, 'YYYY-MM-DD'.length)
  return days.filter((day) => (sort === 'oldest' ? day >= lastShownDay : day <= lastShownDay))
}

/**
 * Returns whether the search can stop, because the page of results is full and no remaining entry could get onto it.
 * `nextDay` is the day of the next entry that would be searched.
 */
function isPageComplete(hits: SearchHit[], nextDay: DayKey, request: SearchRequest): boolean {
  const lastHit = selectPageHits(hits, request)[request.count - 1]
  if (!lastHit) return false
  switch (request.sort) {
    case 'relevance':
      return true
    case 'oldest':
      return nextDay > lastHit.date
    case 'newest':
      return nextDay < lastHit.date
  }
}

function findEntriesOfDays(days: DayKey[], term: string, pattern: RegExp): SearchHit[] {
  const [firstDay, lastDay] = [days[0], days.at(-1)].sort()
  const entries = getDatabase()
    .prepare<object, [id: string, date: DayKey, content: string | null]>(`
      select id, entry_date, content from entries where deleted_at is null and entry_date between @from and @to`)
    .raw()
    .all({ from: firstDay, to: lastDay })
  const hits: SearchHit[] = []
  for (const [id, date, content] of entries) {
    const isFound = date.includes(term) || matchesVisibleText(content ?? '', pattern)
    if (isFound) hits.push({ kind: 'entry', id, date, relevanceRank: RANK.entry, relevanceScore: 0 })
  }
  return hits
}

/** Returns the term as it is written in the stored JSON of an entry. */
const escapeForJson = (term: string) => JSON.stringify(term).slice(1, -1)

/**
 * Matches the end of the JSON that comes directly before a visible text: a part of the entry's text, or an image
 * caption.
 */
const VISIBLE_PROPERTY = /"(?:text|caption)":$/
const MAX_PROPERTY_LENGTH = '"caption":'.length

/** Returns whether the pattern matches visible text of the entry. Other parts of the stored JSON don't count. */
function matchesVisibleText(entryJson: string, pattern: RegExp): boolean {
  pattern.lastIndex = 0 // `matchAll` would copy the pattern for each entry
  for (let match = pattern.exec(entryJson); match; match = pattern.exec(entryJson)) {
    if (isVisibleText(entryJson, match.index)) return true
  }
  return false
}

/**
 * Returns whether the character at this position belongs to a text that the user sees. To find out, this reads the name
 * of the JSON property before the text, which is much faster than parsing the JSON.
 */
function isVisibleText(entryJson: string, index: number): boolean {
  const valueStart = findStringStart(entryJson, index)
  const textBeforeValue = entryJson.slice(Math.max(0, valueStart - MAX_PROPERTY_LENGTH), valueStart)
  const isEscapeSequence = isEscaped(entryJson, index) // such as the "n" of "\n"
  return VISIBLE_PROPERTY.test(textBeforeValue) && !isEscapeSequence
}

/** Returns the position of the quotation mark that begins the JSON string around this position. */
function findStringStart(json: string, index: number): number {
  let quote = json.lastIndexOf('"', index - 1)
  while (isEscaped(json, quote)) quote = json.lastIndexOf('"', quote - 1)
  return quote
}

/** Returns whether the character is escaped. This is the case if an odd number of backslashes comes before it. */
function isEscaped(json: string, index: number): boolean {
  let backslashes = 0
  while (json[index - 1 - backslashes] === '\\') backslashes++
  return backslashes % 2 === 1
}
