/** One moment, or those of one day, and how they are deleted. The analysis writes them. */

import { fromStored, type Stored } from '#db/records/stored.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { EntryMoment, Moment, MomentDeletion } from '#shared/moments.ts'
import { getDatabase } from '../db/connection.ts'
import {
  softDeleteAttachmentLinksByEntryId,
  softDeleteMomentAttachmentLinksByMomentIds,
} from './derived-attachments.ts'
import { invalidateEntryImages, invalidateMomentThreadSummaries, softDeleteMomentEmbeddings } from './invalidation.ts'
import { migratePulledMomentContent } from './moment-content.ts'
import { MOMENT_SIGNIFICANCE_SCORE } from './moment-significance.ts'
import { deletePinsByMomentIds } from './pinned.ts'
import { softDeleteQuotesByMomentIds } from './quotes.ts'
import { nextWriteTime, notifyLocalWrite, tombstone } from './records.ts'
import { deleteRelationsByMomentId, getThreadIdsWhere } from './relations.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from './staleness.ts'
import { deleteOrphanedThreads } from './threads.ts'

const log = createLogger('DB:Moments')

const MOMENT = `
  id, entry_id, name, summary, content, ${MOMENT_SIGNIFICANCE_SCORE} as significance_score, emotion_tags, date,
  updated_at, deleted_at, sync_status`

export function getMomentById(id: string): Moment | null {
  const stored = getDatabase()
    .prepare<[string], Stored<Moment>>(`select ${MOMENT} from moments where id = ? and deleted_at is null`)
    .get(id)
  return stored ? fromStored(stored) : null
}

/** For whoever shows its text: an older moment gets its Markdown now, if that is possible. */
export async function getMomentByIdForRead(id: string): Promise<Moment | null> {
  const moment = getMomentById(id)
  if (!moment || moment.content !== null) return moment
  await migratePulledMomentContent([id])
  return getMomentById(id)
}

export function getMomentsByEntryId(entryId: string): EntryMoment[] {
  return getDatabase()
    .prepare<[string], Stored<EntryMoment>>(`
      select ${MOMENT}, significance from moments where entry_id = ? and deleted_at is null order by date desc`)
    .all(entryId)
    .map(fromStored)
}

/** The moment with all that hangs on it, and the threads that then lead nowhere. */
export function softDeleteMoment(id: string): MomentDeletion {
  const now = nextWriteTime()
  const { staleMonths, ...deleted } = getDatabase().transaction(() => {
    const day = getDatabase()
      .prepare<[string], DayKey>('select date from moments where id = ? and deleted_at is null')
      .pluck()
      .get(id)
    if (!day) throw new Error('Moment not found')
    const threadIds = getThreadIdsWhere('moment_id', id)
    invalidateMomentThreadSummaries(id, now)
    softDeleteMomentsWhere('id', id, now)
    const relationsDeleted = deleteRelationsByMomentId(id, now)
    const threadsDeleted = deleteOrphanedThreads(threadIds, now)
    return { relationsDeleted, threadsDeleted, staleMonths: markSynthesesStaleForEntryDatesInTransaction([day], now) }
  })()
  log.debug('Moment soft-deleted', { momentId: id, ...deleted, staleMonths })
  notifyLocalWrite('moment deletion', staleMonths)
  return deleted
}

/** Everything that was drawn from an entry but its relations, which lead the caller to threads first. */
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

/** A step of a deletion: these with all that hangs on them but their relations. */
export function deleteMoments(ids: string[], now: string): number {
  if (ids.length === 0) return 0
  tombstone('moments', ids, now)
  softDeleteQuotesByMomentIds(ids, now)
  softDeleteMomentEmbeddings(ids, now)
  softDeleteMomentAttachmentLinksByMomentIds(ids, now)
  deletePinsByMomentIds(ids, now)
  return ids.length
}
