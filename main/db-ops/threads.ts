/**
 * Threads are the people, projects and interests that many moments have in common. The analysis creates them, and the
 * user can edit and delete them.
 */

import { RELATIONS_AWAITED } from '#db/records/local-state.ts'
import type { ThreadRow } from '#db/records/memory.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { Thread, ThreadChange, ThreadDetail } from '#shared/threads.ts'
import { getDatabase } from '../db/connection.ts'
import { softDeleteThreadAttachmentLinksByThreadIds } from './attachment-links.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from './chapter-staleness.ts'
import { deletePinsByThreadIds } from './pinned.ts'
import { nextWriteTime, notifyLocalWrite, tombstone, updateRow } from './records.ts'
import { deleteRelationsByThreadId } from './relations.ts'

const log = createLogger('DB:Threads')

const THREAD_COLUMNS = 'id, name, type, summary, updated_at, deleted_at, sync_status'

/** SQL for the live moments of a thread. Each is included once, even if several relations link it to the thread. */
const FROM_LINKED_MOMENTS = `
  from moments where deleted_at is null
    and id in (select moment_id from relations where thread_id = ? and deleted_at is null)`

export function getThreadById(id: string): Thread | null {
  const thread = getDatabase()
    .prepare<[string], Thread>(`select ${THREAD_COLUMNS} from threads where id = ? and deleted_at is null`)
    .get(id)
  return thread ?? null
}

export function getThreadDetailById(id: string): ThreadDetail | null {
  const thread = getThreadById(id)
  if (!thread) return null
  const { name, type, summary, updated_at } = thread
  const dateRange = getDatabase()
    .prepare<[string], Pick<ThreadDetail, 'firstMomentDate' | 'lastMomentDate'>>(`
      select min(date) as firstMomentDate, max(date) as lastMomentDate ${FROM_LINKED_MOMENTS}`)
    .get(id) as Pick<ThreadDetail, 'firstMomentDate' | 'lastMomentDate'>
  return { id, name, type, summary, updated_at, description: summary, ...dateRange, keyMoments: getKeyMoments(id) }
}

/** Returns the five most significant moments of a thread, in chronological order. */
function getKeyMoments(threadId: string): ThreadDetail['keyMoments'] {
  return getDatabase()
    .prepare<[string], ThreadDetail['keyMoments'][number]>(`
      select * from (
        select id, name, summary, date ${FROM_LINKED_MOMENTS} and significance in ('high', 'medium')
        order by significance = 'high' desc, significance_score desc, date desc, id limit 5
      ) order by date, id`)
    .all(threadId)
}

/** Returns the days that have live moments of a thread. */
export function getDatesOfThread(threadId: string): DayKey[] {
  return getDatabase().prepare<[string], DayKey>(`select distinct date ${FROM_LINKED_MOMENTS}`).pluck().all(threadId)
}

export function getAllThreads({ type, limit }: { type?: string; limit?: number } = {}): Thread[] {
  return getDatabase()
    .prepare<{ type: string | null; limit: number }, Thread>(`
      select ${THREAD_COLUMNS} from threads where deleted_at is null and (@type is null or type = @type)
      order by updated_at desc limit @limit`)
    .all({ type: type || null, limit: limit || -1 })
}

export function updateThread(id: string, change: ThreadChange): ThreadRow | undefined {
  updateRow('threads', id, change as Partial<ThreadRow>, nextWriteTime())
  log.debug('Thread updated', { threadId: id })
  notifyLocalWrite('thread update')
  return getDatabase().prepare<[string], ThreadRow>('select * from threads where id = ?').get(id)
}

/**
 * Deletes a thread, but not its moments. The analysis then updates the links to threads in the texts of these moments.
 */
export function softDeleteThread(id: string): { relationsDeleted: number } {
  const now = nextWriteTime()
  const { relationsDeleted, staleMonths } = getDatabase().transaction(() => {
    const dates = getDatesOfThread(id)
    if (tombstone('threads', [id], now) === 0) throw new Error('Thread not found')
    const relationsDeleted = deleteRelationsByThreadId(id, now)
    deletePinsAndImageLinksOfThreads([id], now)
    return { relationsDeleted, staleMonths: markSynthesesStaleForEntryDatesInTransaction(dates, now) }
  })()
  log.debug('Thread soft-deleted', { threadId: id, relationsDeleted, staleMonths })
  notifyLocalWrite('thread deletion', staleMonths)
  return { relationsDeleted }
}

/**
 * Deletes threads that are no longer linked to any moment, and returns how many. Only these threads are checked:
 *
 * - those in `possiblyOrphanedIds`, whose relations the caller has just deleted
 * - those with changes that haven't been pushed
 *
 * Other threads may have just been pulled. Sync pulls threads before their relations, so a thread without relations on
 * this device can have many on the backend.
 */
export function deleteOrphanedThreads(possiblyOrphanedIds: string[], now: string): number {
  if (areRelationsStillBeingPulled()) return 0
  const isSafeToDelete = "(sync_status <> 'synced' or id in (select value from json_each(?)))"
  const orphans = getDatabase()
    .prepare<[string], string>(`
      select id from threads
      where deleted_at is null and ${isSafeToDelete}
        and not exists (
          select 1 from relations indexed by relations_thread_active_idx
          where thread_id = threads.id and deleted_at is null)`)
    .pluck()
    .all(JSON.stringify(possiblyOrphanedIds))
  if (orphans.length === 0) return 0
  tombstone('threads', orphans, now)
  deletePinsAndImageLinksOfThreads(orphans, now)
  log.debug('Orphaned threads deleted', { count: orphans.length })
  return orphans.length
}

const areRelationsStillBeingPulled = () =>
  getDatabase().prepare('select 1 from sync_state where table_name = ?').get(RELATIONS_AWAITED) !== undefined

function deletePinsAndImageLinksOfThreads(threadIds: string[], now: string) {
  deletePinsByThreadIds(threadIds, now)
  softDeleteThreadAttachmentLinksByThreadIds(threadIds, now)
}
