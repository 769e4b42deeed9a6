import { setImmediate as yieldToEventLoop } from 'node:timers/promises'
import type { DayKey } from '#shared/day-key.ts'
import { getDatabase } from '../db/connection.ts'
import { foldedPattern } from './folded-pattern.ts'
import { dateScopeSql, RANK, type SearchHit, type SearchRequest, takeNextHits } from './request.ts'

/** Number of entries whose text is searched before other events are handled. */
const DAYS_PER_BATCH = 200

/**
 * Finds entries by their date or text. There is no index of the text, so the entries are searched one by one, until
 * there are enough results.
 */
export async function findEntries(request: SearchRequest): Promise<SearchHit[]> {
  const { term, sort, after, count, known } = request
  const written = foldedPattern(escapeForJson(term))
  const order = sort === 'oldest' ? 'asc' : 'desc'
  const scope = dateScopeSql('entry_date', request)
  const days = getDatabase()
    .prepare<object, DayKey>(
      `select entry_date from entries where deleted_at is null and ${scope} order by entry_date ${order}`,
    )
    .pluck()
    .all(request)
  const hits: SearchHit[] = []
  const readsOn = after && (sort !== 'relevance' || after.relevanceRank === RANK.entry)
  let next = readsOn
    ? days.findIndex((day) => (order === 'asc' ? day >= after.date.slice(0, 10) : day <= after.date))
    : 0
  const isPageFull = (day: DayKey) => {
    const last = takeNextHits([...known, ...hits], request)[count - 1]
    return last && (sort === 'relevance' || (order === 'asc' ? day > last.date : day < last.date))
  }
  for (let day = days[next]; day && !isPageFull(day); day = days[next]) {
    hits.push(...findEntriesOfDays(term, written, days.slice(next, next + DAYS_PER_BATCH)))
    next += DAYS_PER_BATCH
    await yieldToEventLoop()
  }
  return hits
}

function findEntriesOfDays(term: string, written: RegExp, days: DayKey[]): SearchHit[] {
  const [from, to] = [days[0], days.at(-1)].sort()
  const entries = getDatabase()
    .prepare<object, [id: string, date: DayKey, content: string | null]>(`
      select id, entry_date, content from entries where deleted_at is null and entry_date between @from and @to`)
    .raw()
    .all({ from, to })
  const hits: SearchHit[] = []
  for (const [id, date, content] of entries) {
    if (!date.includes(term) && !isInVisibleText(content ?? '', written)) continue
    hits.push({ kind: 'entry', id, date, relevanceRank: RANK.entry, relevanceScore: 0 })
  }
  return hits
}

/** Returns the term as it is written in the stored JSON of an entry. */
const escapeForJson = (term: string) => JSON.stringify(term).slice(1, -1)

/**
 * Returns whether the pattern matches visible text, and not another part of the stored JSON. For each match, this looks
 * back for the name of the JSON property that contains it. This is much faster than parsing the JSON.
 */
function isInVisibleText(content: string, written: RegExp): boolean {
  written.lastIndex = 0 // `matchAll` would copy the pattern for each entry
  for (let hit = written.exec(content); hit; hit = written.exec(content)) {
    const { index } = hit
    let quote = content.lastIndexOf('"', index - 1)
    while (isEscaped(content, quote)) quote = content.lastIndexOf('"', quote - 1)
    if (!isEscaped(content, index) && /"(?:text|caption)":$/.test(content.slice(Math.max(0, quote - 10), quote)))
      return true
  }
  return false
}

function isEscaped(content: string, at: number): boolean {
  let backslashes = 0
  while (content[at - 1 - backslashes] === '\\') backslashes++
  return backslashes % 2 === 1
}
