/**
 * Work that has to wait until a pull is complete. Before that, a finished day can lack its analysis, a thread its
 * moments, and a text its photos.
 */

import { RELATIONS_AWAITED } from '#db/records/local-state.ts'
import type { SyncedTable } from '#db/records/synced-tables.ts'
import type { TablePullResult } from '#services/sync/worker-messages.ts'
import { getDatabase } from '../db/connection.ts'
import { notifyChangeLogsWritten, notifyFinishedEntriesArrived } from '../db-ops/change-notices.ts'
import { getPendingAutoAnalysisEntries } from '../db-ops/entry-analysis.ts'
import { nextWriteTime } from '../db-ops/records.ts'
import { deleteOrphanedThreads } from '../db-ops/threads.ts'
import { finishJoinedDays } from './joined-days.ts'
import { hasPulledForAnalysis } from './results.ts'

/** Ids of the days that came with this pull, or with earlier ones that were interrupted. */
const arrivedEntryIds = new Set<string>()

/** Notes which rows have arrived, for `finishPull`. Call this inside the transaction that stored them. */
export function rememberArrivedRows(table: SyncedTable, ids: string[]): void {
  if (table === 'entries') for (const id of ids) arrivedEntryIds.add(id)
  if (table === 'threads')
    getDatabase().prepare('insert or ignore into sync_state (table_name) values (?)').run(RELATIONS_AWAITED)
  // Chapters have no trigger that writes into the change feed.
  if (table === 'syntheses' || table === 'monthly_syntheses') {
    getDatabase().prepare(`insert into change_logs (table_name, action) values (?, 'upsert')`).run(table)
  }
}

/** Called after all tables have been pulled, and before the first row is pushed. */
export async function finishPull(results: TablePullResult[]): Promise<void> {
  const relations = results.find(({ table }) => table === 'relations')
  if (relations?.status === 'success' && relations.waiting === 0) deleteOrphanedThreadsAfterPull()
  if (!hasPulledForAnalysis(results)) return
  await finishJoinedDays()
  announceFinishedEntries()
}

/**
 * Deletes the threads that lost their last moment on this device while relations were still to come. Until now they
 * were kept, since the backend could have more moments for them.
 */
function deleteOrphanedThreadsAfterPull() {
  const deleted = getDatabase().transaction(() => {
    const { changes } = getDatabase().prepare('delete from sync_state where table_name = ?').run(RELATIONS_AWAITED)
    if (changes === 0) return 0
    const threadIds = getDatabase()
      .prepare<[], string>(`
        select distinct thread_id from relations where sync_status = 'dirty' and deleted_at is not null`)
      .pluck()
      .all()
    return deleteOrphanedThreads(threadIds, nextWriteTime())
  })()
  if (deleted > 0) notifyChangeLogsWritten()
}

/** Announces only days that no device has analysed yet, since a new device pulls ten years of finished days at once. */
function announceFinishedEntries() {
  const waiting = getPendingAutoAnalysisEntries().map(({ entryId }) => entryId)
  const arrived = waiting.filter((id) => arrivedEntryIds.has(id))
  arrivedEntryIds.clear()
  notifyFinishedEntriesArrived(arrived)
}
