/** What makes the stored chapters ready to be told on: which of them are out of date, and which are none. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MonthlySynthesisRow } from '#db/records/chapters.ts'
import { parseStoredChapterDocument } from '#shared/chapter-document.ts'
import type { MonthKey } from '#shared/day-key.ts'
import { getMonthDateBounds, isMonthKey } from '#shared/month-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase, isDatabaseOpen } from '../db/connection.ts'
import { getSynthesis, storeChapter } from './chapters.ts'
import { nextWriteTime, notifyLocalWrite } from './records.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from './staleness.ts'

/**
 * Chapters of the earlier format become the month's chapter, to be written anew. They are no chapters that can be read, but the
 * month keeps its place. Answers how many there were.
 */
export function backfillLegacyMonthlySyntheses(userId: string): number {
  const legacy = getDatabase()
    .prepare<[], MonthlySynthesisRow>(`
      select * from monthly_syntheses where deleted_at is null and not exists (
        select 1 from syntheses where period_kind = 'month' and period_key = month_key and deleted_at is null)`)
    .all()
    .filter(({ month_key }) => isMonthKey(month_key))
  if (legacy.length === 0) return 0
  const now = nextWriteTime()
  getDatabase().transaction(() => {
    for (const { month_key, content, citations, prompt_version, model, generated_at } of legacy) {
      const { fromDate, toDate } = getMonthDateBounds(month_key)
      const coverage = { coverage_start: fromDate, coverage_end: toDate }
      const copied = { content, citations, prompt_version, model, generated_at, source_data: null }
      storeChapter(userId, { kind: 'month', key: month_key }, { ...copied, ...coverage, is_stale: true }, now)
    }
  })()
  notifyLocalWrite('legacy chapters')
  return legacy.length
}

/** Of chapters that were looked at, the version and whether it can be read. */
const looked = new Map<string, { updatedAt: string; isReadable: boolean }>()

/** Stored chapters that are none, or none that this version knows: their months count as missing. */
export async function findUnreadableChapters(): Promise<string[]> {
  const chapters = getDatabase()
    .prepare<[], { id: string; key: MonthKey; updatedAt: string }>(`
      select id, period_key as key, updated_at as updatedAt from syntheses
      where period_kind = 'month' and is_stale in (0, 1) and deleted_at is null`)
    .all()
  for (const { id, key, updatedAt } of chapters) {
    if (looked.get(id)?.updatedAt === updatedAt) continue
    await nextTurn() // there may be a hundred of them, after each start
    if (!isDatabaseOpen()) return []
    const period = { kind: 'month', key } as const
    const chapter = getSynthesis(period)
    if (chapter?.id !== id || chapter.updated_at !== updatedAt) continue // it has changed in that turn
    looked.set(id, { updatedAt, isReadable: parseStoredChapterDocument(chapter.content, period) !== null })
  }
  return chapters.filter(({ id }) => looked.get(id)?.isReadable === false).map(({ id }) => id)
}

/** For a month that changed while its chapter was written. */
export function markSynthesisStaleIfExists({ key }: SynthesisPeriod): void {
  const now = nextWriteTime()
  const months = getDatabase().transaction(() => markSynthesesStaleForEntryDatesInTransaction([`${key}-01`], now))()
  notifyLocalWrite('stale chapter', months)
}

/** Answers how many were written for an older prompt. */
export async function markSynthesesStaleForPromptVersion(version: number): Promise<number> {
  const keys = getDatabase()
    .prepare<[number], MonthKey>(`
      select period_key from syntheses
      where period_kind = 'month' and is_stale = 0 and prompt_version < ? and deleted_at is null`)
    .pluck()
    .all(version)
  for (const key of keys) {
    if (!isDatabaseOpen()) break
    markSynthesisStaleIfExists({ kind: 'month', key })
    await nextTurn() // each is written anew with all that it was made from
  }
  return keys.length
}
