/** The chapters of the journal: one for each month, under an id that every device of the user derives alike. */

import { createHash } from 'node:crypto'
import type { SynthesisRow } from '#db/records/chapters.ts'
import { fromStored, type Stored } from '#db/records/stored.ts'
import { SYNTHESIS_NAMESPACE } from '#services/crypto/constants.ts'
import { type ChapterDocument, parseStoredChapterDocument } from '#shared/chapter-document.ts'
import { parseStoredReflectionCitations } from '#shared/citations.ts'
import { getMonthDateBounds, isCompletedMonth } from '#shared/month-key.ts'
import {
  type Synthesis,
  type SynthesisPeriod,
  type SynthesisSourceData,
  type SynthesisState,
  synthesisPeriodJobKey,
} from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { HAS_MOMENTS, HAS_OPEN_DAYS } from './chapter-months.ts'
import { preserveChapterGalleryEdits } from './gallery-carry-over.ts'
import { insertRow, millisecondAfter, notifyLocalWrite, updateRow } from './records.ts'
import { writeSynthesisChangeLog } from './staleness.ts'

/** The same on every device of the user: a name-based UUID (version 5). */
export function getSynthesisId(userId: string, period: SynthesisPeriod): string {
  const hash = createHash('sha1')
    .update(Buffer.from(SYNTHESIS_NAMESPACE.replaceAll('-', ''), 'hex'))
    .update(`${userId}:${synthesisPeriodJobKey(period)}`)
    .digest()
  hash[6] = (hash.readUInt8(6) & 0x0f) | 0x50
  hash[8] = (hash.readUInt8(8) & 0x3f) | 0x80
  return hash.toString('hex', 0, 16).replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')
}

/** Without what it was written from, which is most of it. */
export type StoredChapter = Omit<SynthesisRow, 'source_data'>

export function getSynthesis({ kind, key }: SynthesisPeriod): StoredChapter | null {
  const stored = getDatabase()
    .prepare<[string, string], Stored<StoredChapter>>(`
      select id, period_kind, period_key, content, citations, coverage_start, coverage_end, is_stale, prompt_version,
        model, generated_at, updated_at, deleted_at, sync_status
      from syntheses where period_kind = ? and period_key = ? and deleted_at is null`)
    .get(kind, key)
  return stored ? fromStored(stored) : null
}

/** Whether a month can have a chapter, and the one that it has. A month with an open day shows none. */
export function getSynthesisState(period: SynthesisPeriod, now = new Date()): SynthesisState {
  if (!isCompletedMonth(period.key, now)) return { kind: 'unavailable', reason: 'current_or_future_month' }
  const month = getDatabase()
    .prepare<[string], { hasMoments: 0 | 1; hasOpenDays: 0 | 1 }>(`
      select ${HAS_MOMENTS} as hasMoments, ${HAS_OPEN_DAYS} as hasOpenDays from (select ? as key) as month`)
    .get(period.key)
  if (!month?.hasMoments) return { kind: 'unavailable', reason: 'no_moments' }
  if (month.hasOpenDays) return { kind: 'unavailable', reason: 'no_analyzed_entries' }
  const row = getSynthesis(period)
  const synthesis = row && toSynthesis(row, period)
  if (!synthesis) return { kind: 'missing' }
  return { kind: synthesis.isStale ? 'stale' : 'ready', synthesis }
}

/** Null when it is no chapter that can be read. */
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

/** What a chapter write stores. */
export interface SynthesisWriteData {
  document: ChapterDocument
  sourceData: SynthesisSourceData
  citations: string | null
  promptVersion: number
  model: string
}

/** When the writing of a chapter began, and the month's former one as it was then. */
export interface SynthesisBeginning {
  at: Date
  former: Pick<SynthesisRow, 'generated_at'> | null
}

/**
 * Stores a written chapter in place of the month's former one, with the galleries that the user has chosen until this moment.
 * It counts from when its writing began, so that a gallery which another device saves meanwhile is the newer one. False when
 * another device has written the month meanwhile: that chapter stays, since somebody may have read it.
 */
export function upsertSynthesis(
  userId: string,
  period: SynthesisPeriod,
  written: SynthesisWriteData,
  begun: SynthesisBeginning,
): boolean {
  const { fromDate, toDate } = getMonthDateBounds(period.key)
  const { document, sourceData, citations, promptVersion, model } = written
  const isStored = getDatabase().transaction(() => {
    const former = getSynthesis(period)
    if (former && !former.is_stale && former.generated_at !== begun.former?.generated_at) return false
    const formerDocument = former && parseStoredChapterDocument(former.content, period)
    const now = new Date(Math.max(begun.at.getTime(), millisecondAfter(former?.updated_at))).toISOString()
    const chapter = {
      content: JSON.stringify(preserveChapterGalleryEdits(document, formerDocument)),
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

type Chapter = Omit<SynthesisRow, 'id' | 'period_kind' | 'period_key' | 'updated_at' | 'deleted_at' | 'sync_status'>

/** One row for each month: a deleted one comes back. */
export function storeChapter(userId: string, period: SynthesisPeriod, chapter: Chapter, now: string) {
  const id = getSynthesis(period)?.id ?? getSynthesisId(userId, period)
  const isKnown = getDatabase().prepare('select 1 from syntheses where id = ?').get(id) !== undefined
  if (isKnown) updateRow('syntheses', id, { ...chapter, deleted_at: null }, now)
  else insertRow('syntheses', { id, period_kind: period.kind, period_key: period.key, ...chapter }, now)
  writeSynthesisChangeLog(id)
}
