import { setImmediate as nextTurn } from 'node:timers/promises'
import type { DayKey } from '#shared/day-key.ts'
import { getDatabase } from '../db/connection.ts'
import { foldedPattern } from './folded-pattern.ts'
import { inScope, nextHits, RANK, type SearchHit, type SearchRequest } from './request.ts'

/** Days whose whole text is read in one turn of the event loop. */
const DAYS_A_TURN = 200

/**
 * The days that are written like the term, and those whose text holds it. No index covers the text of a day, so all of them
 * are read until there are enough hits, some at a time.
 */
export async function findEntries(request: SearchRequest): Promise<SearchHit[]> {
  const { term, sort, after, count, known } = request
  const written = foldedPattern(asWritten(term))
  const order = sort === 'oldest' ? 'asc' : 'desc'
  const scope = inScope('entry_date', request)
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
    const last = nextHits([...known, ...hits], request)[count - 1]
    return last && (sort === 'relevance' || (order === 'asc' ? day > last.date : day < last.date))
  }
  for (let day = days[next]; day && !isPageFull(day); day = days[next]) {
    hits.push(...readEntries(term, written, days.slice(next, next + DAYS_A_TURN)))
    next += DAYS_A_TURN
    await nextTurn()
  }
  return hits
}

function readEntries(term: string, written: RegExp, days: DayKey[]): SearchHit[] {
  const [from, to] = [days[0], days.at(-1)].sort()
  const entries = getDatabase()
    .prepare<object, [id: string, date: DayKey, content: string | null]>(`
      select id, entry_date, content from entries where deleted_at is null and entry_date between @from and @to`)
    .raw()
    .all({ from, to })
  const hits: SearchHit[] = []
  for (const [id, date, content] of entries) {
    if (!date.includes(term) && !standsInText(content ?? '', written)) continue
    hits.push({ kind: 'entry', id, date, relevanceRank: RANK.entry, relevanceScore: 0 })
  }
  return hits
}

/** As it stands in the stored blocks. */
const asWritten = (term: string) => JSON.stringify(term).slice(1, -1)

/**
 * Most of what is stored of a day is markup. From each hit one looks back for the name of the value that it stands in, which
 * is far quicker than to read the blocks.
 */
function standsInText(content: string, written: RegExp): boolean {
  written.lastIndex = 0 // `matchAll` would copy the pattern for each day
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
