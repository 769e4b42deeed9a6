/** Fills the open journal with a hundred unfinished entries, to try out the program with them. Only for development. */

import { createLogger } from '#services/logging/logger.ts'
import type { DayKey } from '#shared/day-key.ts'
import { getDatabase } from '../db/connection.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from '../db-ops/chapter-staleness.ts'
import { type AnalysisEntry, deleteAnalysisResults } from '../db-ops/entry-analysis.ts'
import { countWords } from '../db-ops/entry-content.ts'
import { softDeleteAttachmentsByEntryId } from '../db-ops/entry-images.ts'
import { listLiveEntryReflectionIds, softDeleteEntryReflectionsByEntryId } from '../db-ops/entry-reflections.ts'
import { insertRow, nextWriteTime, notifyLocalWrite, updateRow } from '../db-ops/records.ts'
import { DEMO_DIARY } from './diary.ts'

const log = createLogger('DB:Entries')

/**
 * Writes the sample diary into the journal, from the first of January of this year on. Existing entries on these days
 * are replaced, with everything that belongs to them except their pins.
 */
export function loadDemoEntries() {
  const entryDates = datesForYear(new Date().getFullYear(), DEMO_DIARY.length)
  const now = nextWriteTime()
  const { staleMonths, ...loaded } = getDatabase().transaction(() => {
    const replacedEntries = findEntriesOfDays(entryDates)
    const reflectionIds = replacedEntries.flatMap(({ entryId }) => listLiveEntryReflectionIds(entryId))
    deleteAnalysesReflectionsAndImages(replacedEntries, now)

    const existingIds = new Map(replacedEntries.map(({ entryId, entryDate }) => [entryDate, entryId]))
    const entryIds = entryDates.map((date, index) =>
      saveDemoEntry(date, DEMO_DIARY[index] ?? [], existingIds.get(date), now),
    )
    const staleMonths = markSynthesesStaleForEntryDatesInTransaction(entryDates, now)
    return { entryIds, overwrittenCount: replacedEntries.length, reflectionIds, staleMonths }
  })()
  log.info('Demo entries loaded', { count: entryDates.length, overwrittenCount: loaded.overwrittenCount })
  notifyLocalWrite('entry mutation', staleMonths)
  return { count: entryDates.length, entryDates, ...loaded }
}

function findEntriesOfDays(days: DayKey[]): AnalysisEntry[] {
  return getDatabase()
    .prepare<[string], AnalysisEntry>(`
      select id as entryId, entry_date as entryDate from entries
      where entry_date in (select value from json_each(?))`)
    .all(JSON.stringify(days))
}

function deleteAnalysesReflectionsAndImages(entries: AnalysisEntry[], now: string) {
  deleteAnalysisResults(entries, now)
  for (const { entryId } of entries) {
    softDeleteEntryReflectionsByEntryId(entryId, now)
    softDeleteAttachmentsByEntryId(entryId, now)
  }
}

function saveDemoEntry(day: DayKey, paragraphs: string[], existingId: string | undefined, now: string): string {
  const content = demoEntryContent(day, paragraphs)
  const columns = { content, word_count: countWords(content), is_finished: false, deleted_at: null }
  if (!existingId) return insertRow('entries', { entry_date: day, ...columns }, now)
  updateRow('entries', existingId, columns, now)
  return existingId
}

/**
 * Returns `count` days from the first of January on, with some days left out at random. The result for a year is always
 * the same. So if the sample diary is loaded again, its entries are replaced and not added a second time.
 */
export function datesForYear(year: number, count: number): DayKey[] {
  const seed = (year ^ 0x9e3779b9) >>> 0
  const nextRandom = createRandomGenerator(seed)
  const date = new Date(Date.UTC(year, 0, 1))
  const days: DayKey[] = []
  while (days.length < count) {
    days.push(date.toISOString().slice(0, 10))
    const isNextDayLeftOut = nextRandom() < 0.35
    date.setUTCDate(date.getUTCDate() + (isNextDayLeftOut ? 2 : 1))
  }
  return days
}

/**
 * Returns a function that returns random numbers from 0 to 1, computed with the algorithm Mulberry32. The same seed
 * always gives the same numbers.
 */
function createRandomGenerator(seed: number): () => number {
  let state = seed
  return () => {
    state = (state + 0x6d2b79f5) >>> 0
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
}

function demoEntryContent(day: DayKey, paragraphs: string[]): string {
  const props = { textColor: 'default', backgroundColor: 'default', textAlignment: 'left' }
  const blocks = paragraphs.map((text, index) => ({
    id: `demo-${day}-${index}`,
    type: 'paragraph',
    props,
    content: [{ type: 'text', text, styles: {} }],
    children: [],
  }))
  return JSON.stringify(blocks)
}
