/** Reads and deletes moments. The analysis of an entry creates them (`analysis-materialization.ts`). */

import { fromStoredRow, type Stored } from '#db/records/stored.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { EntryMoment, Moment, MomentDeletionResult } from '#shared/moments.ts'
import { getDatabase } from '../db/connection.ts'
import { softDeleteAttachmentLinksByEntryId, softDeleteMomentAttachmentLinksByMomentIds } from './attachment-links.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from './chapter-staleness.ts'
import { invalidateEntryImages, invalidateMomentThreadSummaries, softDeleteMomentEmbeddings } from './invalidation.ts'
import { migratePulledMomentContent } from './moment-content-migration.ts'
import { MOMENT_SIGNIFICANCE_SCORE } from './moment-significance.ts'
import { deletePinsByMomentIds } from './pinned.ts'
import { softDeleteQuotesByMomentIds } from './quotes.ts'
import { nextWriteTime, notifyLocalWrite, tombstone } from './records.ts'
import { deleteRelationsByMomentId, getLinkedThreadIds } from './relations.ts'
import { deleteOrphanedThreads } from './threads.ts'

const log = createLogger('DB:Moments')

const MOMENT_COLUMNS = `
  id, entry_id, name, summary, content, ${MOMENT_SIGNIFICANCE_SCORE} as significance_score, emotion_tags, date,
  updated_at, deleted_at, sync_status`

export function getMomentById(id: string): Moment | null {
  const stored = getDatabase()
    .prepare<[string], Stored<Moment>>(`select ${MOMENT_COLUMNS} from moments where id = ? and deleted_at is null`)
    .get(id)
  return stored ? fromStoredRow(stored) : null
}

/** Returns a moment with its text. If an older moment has no Markdown text yet, its description is converted first. */
export async function getMomentByIdForRead(id: string): Promise<Moment | null> {
  const moment = getMomentById(id)
  if (!moment || moment.content !== null) return moment
  await migratePulledMomentContent([id])
  return getMomentById(id)
}

export function getMomentsByEntryId(entryId: string): EntryMoment[] {
  return getDatabase()
    .prepare<[string], Stored<EntryMoment>>(`
      select ${MOMENT_COLUMNS}, significance from moments where entry_id = ? and deleted_at is null order by date desc`)
    .all(entryId)
    .map(fromStoredRow)
}

/** Deletes a moment with everything that belongs to it. Also deletes its threads if they have no other moments. */
export function softDeleteMoment(id: string): MomentDeletionResult {
  const now = nextWriteTime()
  const { staleMonths, ...deleted } = getDatabase().transaction(() => {
    const date = getDatabase()
      .prepare<[string], DayKey>('select date from moments where id = ? and deleted_at is null')
      .pluck()
      .get(id)
    if (!date) throw new Error('Moment not found')
    const threadIds = getLinkedThreadIds('moment_id', id)
    invalidateMomentThreadSummaries(id, now)
    softDeleteMomentsWhere('id', id, now)
    const relationsDeleted = deleteRelationsByMomentId(id, now)
    const threadsDeleted = deleteOrphanedThreads(threadIds, now)
    return { relationsDeleted, threadsDeleted, staleMonths: markSynthesesStaleForEntryDatesInTransaction([date], now) }
  })()
  log.debug('Moment soft-deleted', { momentId: id, ...deleted, staleMonths })
  notifyLocalWrite('moment deletion', staleMonths)
  return deleted
}

/**
 * Deletes the moments of an entry with everything that belongs to them, except their relations. The caller deletes the
 * relations, because it first needs them to find the affected threads.
 */
export function deleteMomentsByEntryId(entryId: string, now: string): number {
  invalidateEntryImages([entryId], now)
  softDeleteAttachmentLinksByEntryId(entryId, now)
  return softDeleteMomentsWhere('entry_id', entryId, now)
}

function softDeleteMomentsWhere(column: 'id' | 'entry_id', value: string, now: string): number {
  const ids = getDatabase()
    .prepare<[string], string>(`select id from moments where ${column} = ? and deleted_at is null`)
    .pluck()
    .all(value)
  const count = deleteMoments(ids, now)
  if (count > 0) log.debug('Moments deleted', { [column]: value, count })
  return count
}

/** Deletes moments with everything that belongs to them, except their relations. Call this inside a transaction. */
export function deleteMoments(ids: string[], now: string): number {
  if (ids.length === 0) return 0
  tombstone('moments', ids, now)
  softDeleteQuotesByMomentIds(ids, now)
  softDeleteMomentEmbeddings(ids, now)
  softDeleteMomentAttachmentLinksByMomentIds(ids, now)
  deletePinsByMomentIds(ids, now)
  return ids.length
}
