/**
 * Finds stored chapters that must be written again, because they are outdated or can't be read. A chapter is a text
 * that the AI writes about a month.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { MonthlySynthesisRow } from '#db/records/chapters.ts'
import { parseStoredChapterDocument } from '#shared/chapter-document.ts'
import type { MonthKey } from '#shared/day-key.ts'
import { getMonthDateBounds, isMonthKey } from '#shared/month-key.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase, isDatabaseOpen } from '../db/connection.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from './chapter-staleness.ts'
import { getSynthesis, storeChapter } from './chapters.ts'
import { nextWriteTime, notifyLocalWrite } from './records.ts'

/**
 * Copies chapters of an earlier format into the table of the current chapters. They are marked as outdated, because the
 * window can't show them before they are written again. Returns the number of copied chapters.
 */
export function backfillLegacyMonthlySyntheses(userId: string): number {
  const legacyChapters = getDatabase()
    .prepare<[], MonthlySynthesisRow>(`
      select * from monthly_syntheses where deleted_at is null and not exists (
        select 1 from syntheses where period_kind = 'month' and period_key = month_key and deleted_at is null)`)
    .all()
    .filter(({ month_key }) => isMonthKey(month_key))
  if (legacyChapters.length === 0) return 0
  const now = nextWriteTime()
  getDatabase().transaction(() => {
    for (const { month_key, content, citations, prompt_version, model, generated_at } of legacyChapters) {
      const { fromDate, toDate } = getMonthDateBounds(month_key)
      const chapter = {
        content,
        citations,
        prompt_version,
        model,
        generated_at,
        source_data: null,
        coverage_start: fromDate,
        coverage_end: toDate,
        is_stale: true,
      }
      storeChapter(userId, { kind: 'month', key: month_key }, chapter, now)
    }
  })()
  notifyLocalWrite('legacy chapters')
  return legacyChapters.length
}

interface ListedChapter {
  id: string
  key: MonthKey
  updatedAt: string
}

/**
 * Returns the ids of chapters that this version of the program can't read. Their months are treated as if they had no
 * chapter.
 */
export async function findUnreadableChapterIds(): Promise<string[]> {
  // `is_stale in (0, 1)` is always true. With it, SQLite uses an index that contains all selected columns.
  const chapters = getDatabase()
    .prepare<[], ListedChapter>(`
      select id, period_key as key, updated_at as updatedAt from syntheses
      where period_kind = 'month' and is_stale in (0, 1) and deleted_at is null`)
    .all()
  for (const chapter of chapters) {
    const isAlreadyChecked = checkedChapters.get(chapter.id)?.updatedAt === chapter.updatedAt
    if (isAlreadyChecked) continue
    await nextTurn() // let other work run in between: after a start, about a hundred chapters may have to be checked
    if (!isDatabaseOpen()) return []
    checkChapter(chapter)
  }
  return chapters.filter(({ id }) => checkedChapters.get(id)?.isReadable === false).map(({ id }) => id)
}

/**
 * Remembers for each chapter id whether the chapter can be read. This is checked again when its `updated_at` has
 * changed.
 */
const checkedChapters = new Map<string, { updatedAt: string; isReadable: boolean }>()

/**
 * Remembers whether a chapter can be read. Skips a chapter that has changed since it was listed, because it will be
 * checked the next time.
 */
function checkChapter({ id, key, updatedAt }: ListedChapter): void {
  const period = { kind: 'month', key } as const
  const chapter = getSynthesis(period)
  const isUnchanged = chapter?.id === id && chapter.updated_at === updatedAt
  if (!isUnchanged) return
  const isReadable = parseStoredChapterDocument(chapter.content, period) !== null
  checkedChapters.set(id, { updatedAt, isReadable })
}

/**
 * Marks the chapter of this month as outdated, if there is one. Called when the month has changed while its chapter was
 * being written.
 */
export function markSynthesisStaleIfExists({ key: monthKey }: SynthesisPeriod): void {
  const firstDay = `${monthKey}-01`
  const now = nextWriteTime()
  const staleMonths = getDatabase().transaction(() => markSynthesesStaleForEntryDatesInTransaction([firstDay], now))()
  notifyLocalWrite('stale chapter', staleMonths)
}

/** Marks chapters as outdated if they were written with an older version of the prompt. Returns their number. */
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
    await nextTurn() // let other work run in between, because updating a chapter's row rewrites all its source data
  }
  return keys.length
}
