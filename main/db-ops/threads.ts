/** What runs through the journal. The analysis finds threads and writes them; the user may edit and delete them. */

import { RELATIONS_AWAITED } from '#db/records/local-state.ts'
import type { ThreadRow } from '#db/records/memory.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { Thread, ThreadChange, ThreadDetail } from '#shared/threads.ts'
import { getDatabase } from '../db/connection.ts'
import { softDeleteThreadAttachmentLinksByThreadIds } from './derived-attachments.ts'
import { deletePinsByThreadIds } from './pinned.ts'
import { nextWriteTime, notifyLocalWrite, tombstone, updateRow } from './records.ts'
import { deleteRelationsByThreadId } from './relations.ts'
import { markSynthesesStaleForEntryDatesInTransaction } from './staleness.ts'

const log = createLogger('DB:Threads')

const THREAD = 'id, name, type, summary, updated_at, deleted_at, sync_status'

/** The live moments of a thread, each once even if several relations lead to it. */
const LINKED_MOMENTS = `
  from moments where deleted_at is null
    and id in (select moment_id from relations where thread_id = ? and deleted_at is null)`

export function getThreadById(id: string): Thread | null {
  const thread = getDatabase()
    .prepare<[string], Thread>(`select ${THREAD} from threads where id = ? and deleted_at is null`)
    .get(id)
  return thread ?? null
}

export function getThreadDetailById(id: string): ThreadDetail | null {
  const thread = getThreadById(id)
  if (!thread) return null
  const { name, type, summary, updated_at } = thread
  const span = getDatabase()
    .prepare<[string], Pick<ThreadDetail, 'firstMomentDate' | 'lastMomentDate'>>(`
      select min(date) as firstMomentDate, max(date) as lastMomentDate ${LINKED_MOMENTS}`)
    .get(id) as Pick<ThreadDetail, 'firstMomentDate' | 'lastMomentDate'>
  return { id, name, type, summary, updated_at, description: summary, ...span, keyMoments: getKeyMoments(id) }
}

/** Those that matter most, told in the order of their days. */
function getKeyMoments(threadId: string): ThreadDetail['keyMoments'] {
  return getDatabase()
    .prepare<[string], ThreadDetail['keyMoments'][number]>(`
      select * from (
        select id, name, summary, date ${LINKED_MOMENTS} and significance in ('high', 'medium')
        order by significance = 'high' desc, significance_score desc, date desc, id limit 5
      ) order by date, id`)
    .all(threadId)
}

export function getAllThreads({ type, limit }: { type?: string; limit?: number } = {}): Thread[] {
  return getDatabase()
    .prepare<{ type: string | null; limit: number }, Thread>(`
      select ${THREAD} from threads where deleted_at is null and (@type is null or type = @type)
      order by updated_at desc limit @limit`)
    .all({ type: type || null, limit: limit || -1 })
}

/** Answers nothing when there is no such thread. */
export function updateThread(id: string, change: ThreadChange): ThreadRow | undefined {
  updateRow('threads', id, change as Partial<ThreadRow>, nextWriteTime())
  log.debug('Thread updated', { threadId: id })
  notifyLocalWrite('thread update')
  return getDatabase().prepare<[string], ThreadRow>('select * from threads where id = ?').get(id)
}

/** Its moments stay, and are queued to have their thread links written anew. */
export function softDeleteThread(id: string): { relationsDeleted: number } {
  const now = nextWriteTime()
  const { relationsDeleted, staleMonths } = getDatabase().transaction(() => {
    const days = getDatabase().prepare<[string], DayKey>(`select distinct date ${LINKED_MOMENTS}`).pluck().all(id)
    if (tombstone('threads', [id], now) === 0) throw new Error('Thread not found')
    const relationsDeleted = deleteRelationsByThreadId(id, now)
    deleteWhatHangsOnThreads([id], now)
    return { relationsDeleted, staleMonths: markSynthesesStaleForEntryDatesInTransaction(days, now) }
  })()
  log.debug('Thread soft-deleted', { threadId: id, relationsDeleted, staleMonths })
  notifyLocalWrite('thread deletion', staleMonths)
  return { relationsDeleted }
}

/**
 * Deletes the threads that have no relation left, among those whose relations the caller has just deleted and those that
 * the backend has not seen. Any other may be one that sync has just brought: relations are pulled after the threads, and
 * until they come, a thread that lost its only one here may have a hundred on the backend.
 */
export function deleteOrphanedThreads(threadIds: string[], now: string): number {
  if (areRelationsStillToCome()) return 0
  const orphans = getDatabase()
    .prepare<[string], string>(`
      select id from threads
      where deleted_at is null and (sync_status <> 'synced' or id in (select value from json_each(?)))
        and not exists (
          select 1 from relations indexed by relations_thread_active_idx
          where thread_id = threads.id and deleted_at is null)`)
    .pluck()
    .all(JSON.stringify(threadIds))
  if (orphans.length === 0) return 0
  tombstone('threads', orphans, now)
  deleteWhatHangsOnThreads(orphans, now)
  log.debug('Orphaned threads deleted', { count: orphans.length })
  return orphans.length
}

const areRelationsStillToCome = () =>
  getDatabase().prepare('select 1 from sync_state where table_name = ?').get(RELATIONS_AWAITED) !== undefined

function deleteWhatHangsOnThreads(threadIds: string[], now: string) {
  deletePinsByThreadIds(threadIds, now)
  softDeleteThreadAttachmentLinksByThreadIds(threadIds, now)
}
