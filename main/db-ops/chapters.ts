/** Reads and writes the chapters of the journal. Each month has one chapter, which the code calls a synthesis. */

import { createHash } from 'node:crypto'
import type { SynthesisRow } from '#db/records/chapters.ts'
import { fromStoredRow, type Stored } from '#db/records/stored.ts'
import { SYNTHESIS_NAMESPACE } from '#services/crypto/constants.ts'
import { type ChapterDocument, parseStoredChapterDocument } from '#shared/chapter-document.ts'
import { parseStoredReflectionCitations } from '#shared/citations.ts'
import type { MonthKey } from '#shared/day-key.ts'
import { getMonthDateBounds, isCompletedMonth } from '#shared/month-key.ts'
import {
  type Synthesis,
  type SynthesisPeriod,
  type SynthesisSourceData,
  type SynthesisState,
  synthesisPeriodJobKey,
} from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { preserveChapterGalleryEdits } from './chapter-gallery-edits.ts'
import { MONTH_HAS_MOMENTS, MONTH_HAS_OPEN_DAYS } from './chapter-months.ts'
import { writeSynthesisChangeLog } from './chapter-staleness.ts'
import { insertRow, millisecondAfter, notifyLocalWrite, updateRow } from './records.ts'

/** Returns the id of a month's chapter. All devices of the user give the chapter the same id. */
export function getSynthesisId(userId: string, period: SynthesisPeriod): string {
  return createNameBasedUuid(SYNTHESIS_NAMESPACE, `${userId}:${synthesisPeriodJobKey(period)}`)
}

/** Returns a UUID of version 5. The same name always gives the same UUID. */
function createNameBasedUuid(namespace: string, name: string): string {
  const namespaceBytes = Buffer.from(namespace.replaceAll('-', ''), 'hex')
  const bytes = createHash('sha1').update(namespaceBytes).update(name).digest()
  bytes[6] = (bytes.readUInt8(6) & 0x0f) | 0x50 // the version
  bytes[8] = (bytes.readUInt8(8) & 0x3f) | 0x80 // the variant
  return bytes.toString('hex', 0, 16).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}

/** A chapter without its source data, which is the largest part of the row. */
export type StoredChapter = Omit<SynthesisRow, 'source_data'>

export function getSynthesis({ kind, key }: SynthesisPeriod): StoredChapter | null {
  const stored = getDatabase()
    .prepare<[string, string], Stored<StoredChapter>>(`
      select id, period_kind, period_key, content, citations, coverage_start, coverage_end, is_stale, prompt_version,
        model, generated_at, updated_at, deleted_at, sync_status
      from syntheses where period_kind = ? and period_key = ? and deleted_at is null`)
    .get(kind, key)
  return stored ? fromStoredRow(stored) : null
}

/**
 * Returns the chapter of a month, or the reason why the month can't have one. A month with days that aren't analysed
 * yet shows no chapter, even if one is stored.
 */
export function getSynthesisState(period: SynthesisPeriod, now = new Date()): SynthesisState {
  if (!isCompletedMonth(period.key, now)) return { kind: 'unavailable', reason: 'current_or_future_month' }
  const { hasMoments, hasUnanalysedDays } = readMonthProgress(period.key)
  if (!hasMoments) return { kind: 'unavailable', reason: 'no_moments' }
  if (hasUnanalysedDays) return { kind: 'unavailable', reason: 'no_analyzed_entries' }
  const row = getSynthesis(period)
  const synthesis = row && toSynthesis(row, period)
  if (!synthesis) return { kind: 'missing' }
  return { kind: synthesis.isStale ? 'stale' : 'ready', synthesis }
}

function readMonthProgress(monthKey: MonthKey): { hasMoments: boolean; hasUnanalysedDays: boolean } {
  const month = getDatabase()
    .prepare<[string], { hasMoments: 0 | 1; hasOpenDays: 0 | 1 }>(`
      select ${MONTH_HAS_MOMENTS} as hasMoments, ${MONTH_HAS_OPEN_DAYS} as hasOpenDays from (select ? as key) as month`)
    .get(monthKey)
  return { hasMoments: month?.hasMoments === 1, hasUnanalysedDays: month?.hasOpenDays === 1 }
}

/** Returns null if the stored chapter can't be read. */
function toSynthesis(row: StoredChapter, period: SynthesisPeriod): Synthesis | null {
  const document = parseStoredChapterDocument(row.content, period)
  if (!document) return null
  const { fromDate, toDate } = getMonthDateBounds(period.key)
  return {
    id: row.id,
    period,
    document,
    citations: parseStoredReflectionCitations(row.citations),
    sourceData: null,
    coverageStart: row.coverage_start ?? fromDate,
    coverageEnd: row.coverage_end ?? toDate,
    isStale: row.is_stale,
    promptVersion: row.prompt_version,
    model: row.model,
    generatedAt: row.generated_at,
    updatedAt: row.updated_at,
  }
}

export interface SynthesisWriteData {
  document: ChapterDocument
  sourceData: SynthesisSourceData
  citations: string | null
  promptVersion: number
  model: string
}

/** The time when the program began to write a chapter (`at`), and the chapter that the month already had (`former`). */
export interface SynthesisStart {
  at: Date
  former: Pick<SynthesisRow, 'generated_at'> | null
}

/**
 * Stores a new chapter in place of the month's previous one, but keeps the images that the user chose in the previous
 * chapter.
 *
 * `updated_at` is set to the time when the writing of the chapter began. If the user has chosen images on another
 * device since then, that choice has the later time, so sync keeps it.
 *
 * Returns false and stores nothing if another device has written a chapter for this month in the meantime, because the
 * user may already have read that chapter.
 */
export function upsertSynthesis(
  userId: string,
  period: SynthesisPeriod,
  written: SynthesisWriteData,
  start: SynthesisStart,
): boolean {
  const { fromDate, toDate } = getMonthDateBounds(period.key)
  const { document, sourceData, citations, promptVersion, model } = written
  const isStored = getDatabase().transaction(() => {
    const previous = getSynthesis(period)
    if (previous && wasWrittenByOtherDevice(previous, start)) return false

    const previousDocument = previous && parseStoredChapterDocument(previous.content, period)
    const now = getWriteTime(previous, start)
    const chapter = {
      content: JSON.stringify(preserveChapterGalleryEdits(document, previousDocument)),
      source_data: JSON.stringify(sourceData),
      citations,
      coverage_start: fromDate,
      coverage_end: toDate,
      is_stale: false,
      prompt_version: promptVersion,
      model,
      generated_at: now,
    }
    storeChapter(userId, period, chapter, now)
    return true
  })()
  if (isStored) notifyLocalWrite('chapter')
  return isStored
}

/** Returns whether another device has written an up-to-date chapter since this device began to write its own. */
function wasWrittenByOtherDevice(current: StoredChapter, start: SynthesisStart): boolean {
  const hasChangedSinceStart = current.generated_at !== start.former?.generated_at
  return hasChangedSinceStart && !current.is_stale
}

/**
 * Returns the time when the writing of the chapter began, or the first millisecond after the previous `updated_at` if
 * that is later.
 */
function getWriteTime(previous: StoredChapter | null, start: SynthesisStart): string {
  const time = Math.max(start.at.getTime(), millisecondAfter(previous?.updated_at))
  return new Date(time).toISOString()
}

type ChapterColumns = Omit<
  SynthesisRow,
  'id' | 'period_kind' | 'period_key' | 'updated_at' | 'deleted_at' | 'sync_status'
>

/** Stores the chapter of a month. Each month has only one row, so the row of a deleted chapter is used again. */
export function storeChapter(userId: string, period: SynthesisPeriod, chapter: ChapterColumns, now: string) {
  const id = getSynthesis(period)?.id ?? getSynthesisId(userId, period)
  const hasRow = getDatabase().prepare('select 1 from syntheses where id = ?').get(id) !== undefined
  if (hasRow) updateRow('syntheses', id, { ...chapter, deleted_at: null }, now)
  else insertRow('syntheses', { id, period_kind: period.kind, period_key: period.key, ...chapter }, now)
  writeSynthesisChangeLog(id)
}
