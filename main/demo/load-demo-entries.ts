/** Fills an open journal with a hundred drafts, for trying out what it does with them. Development only. */

import { createLogger } from '#services/logging/logger.ts'
import type { DayKey } from '#shared/day-key.ts'
import { getDatabase } from '../db/connection.ts'
import { type AnalysisEntry, forgetAnalyses } from '../db-ops/entry-analysis.ts'
import { countWords } from '../db-ops/entry-content.ts'
import { softDeleteAttachmentsByEntryId } from '../db-ops/entry-images.ts'
import { listLiveEntryReflectionIds, softDeleteEntryReflectionsByEntryId } from '../db-ops/entry-reflections.ts'
import { insertRow, nextWriteTime, notifyLocalWrite, updateRow } from '../db-ops/records.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from '../db-ops/staleness.ts'
import { DEMO_DIARY } from './diary.ts'

const log = createLogger('DB:Entries')

/** The diary begins on New Year's Day of this year. What the journal has on its days is replaced, but for their pins. */
export function loadDemoEntries() {
  const entryDates = datesForYear(new Date().getFullYear(), DEMO_DIARY.length)
  const now = nextWriteTime()
  const { staleMonths, ...loaded } = getDatabase().transaction(() => {
    const replaced = getDatabase()
      .prepare<[string], AnalysisEntry>(`
        select id as entryId, entry_date as entryDate from entries
        where entry_date in (select value from json_each(?))`)
      .all(JSON.stringify(entryDates))
    const reflectionIds = replaced.flatMap(({ entryId }) => listLiveEntryReflectionIds(entryId))
    forgetAnalyses(replaced, now)
    for (const { entryId } of replaced) {
      softDeleteEntryReflectionsByEntryId(entryId, now)
      softDeleteAttachmentsByEntryId(entryId, now)
    }

    const known = new Map(replaced.map(({ entryId, entryDate }) => [entryDate, entryId]))
    const entryIds = entryDates.map((entry_date, index) => {
      const content = demoEntryContent(entry_date, DEMO_DIARY[index] ?? [])
      const written = { content, word_count: countWords(content), is_finished: false, deleted_at: null }
      const id = known.get(entry_date)
      if (!id) return insertRow('entries', { entry_date, ...written }, now)
      updateRow('entries', id, written, now)
      return id
    })
    const staleMonths = markSynthesesStaleForEntryDatesInTransaction(entryDates, now)
    return { entryIds, overwrittenCount: replaced.length, reflectionIds, staleMonths }
  })()
  log.info('Demo entries loaded', { count: entryDates.length, overwrittenCount: loaded.overwrittenCount })
  notifyLocalWrite('entry mutation', staleMonths)
  return { count: entryDates.length, entryDates, ...loaded }
}

/** Mostly day after day, with some left out. One year always gives the same days, so that loading again replaces them. */
export function datesForYear(year: number, count: number): DayKey[] {
  const chance = createChance((year ^ 0x9e3779b9) >>> 0)
  const day = new Date(Date.UTC(year, 0, 1))
  return Array.from({ length: count }, (_, index) => {
    if (index > 0) day.setUTCDate(day.getUTCDate() + (chance() < 0.35 ? 2 : 1))
    return day.toISOString().slice(0, 10)
  })
}

/** Mulberry32: from 0 up to, but without, 1. */
function createChance(seed: number): () => number {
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
