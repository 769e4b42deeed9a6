/**
 * Work that has to wait until all tables have been pulled. Before that, the analysis of a finished day, the moments of
 * a thread or the images of a text may still be missing.
 */

import { RELATIONS_AWAITED } from '#db/records/local-state.ts'
import type { SyncedTable } from '#db/records/synced-tables.ts'
import type { TablePullResult } from '#services/sync/worker-messages.ts'
import { getDatabase } from '../db/connection.ts'
import { notifyChangeLogsWritten, notifyFinishedEntriesArrived } from '../db-ops/change-notices.ts'
import { getPendingAutoAnalysisEntries } from '../db-ops/entry-analysis.ts'
import { nextWriteTime } from '../db-ops/records.ts'
import { deleteOrphanedThreads } from '../db-ops/threads.ts'
import { runScheduledDayCleanups } from './day-cleanup.ts'
import { hasPulledAnalysisTables } from './results.ts'

/** Ids of the entries that were pulled since the last complete pull. */
const pulledEntryIds = new Set<string>()

/** Remembers what has to be done for pulled rows after the pull. Call this inside the transaction that stores the rows. */
export function planWorkAfterPull(table: SyncedTable, pulledIds: string[]): void {
  if (table === 'entries') for (const id of pulledIds) pulledEntryIds.add(id)
  if (table === 'threads') setRelationsAwaitedFlag()
}

/** Call this after all tables have been pulled, and before the first row is pushed. */
export async function cleanUpAndNotifyAfterPull(results: TablePullResult[]): Promise<void> {
  const relations = results.find(({ table }) => table === 'relations')
  const haveAllRelationsArrived = relations?.status === 'success' && relations.waiting === 0
  if (haveAllRelationsArrived) deleteOrphanedThreadsAfterPull()
  if (!hasPulledAnalysisTables(results)) return
  await runScheduledDayCleanups()
  notifyAboutPulledEntriesToAnalyse()
}

/**
 * Prevents threads without moments from being deleted until all relations (the links between moments and threads) have
 * been pulled.
 */
function setRelationsAwaitedFlag() {
  getDatabase().prepare('insert or ignore into sync_state (table_name) values (?)').run(RELATIONS_AWAITED)
}

/**
 * Removes the flag that says that relations still have to be pulled. Call this when all of them have been pulled.
 * Returns false if the flag wasn't set.
 */
function clearRelationsAwaitedFlag(): boolean {
  const { changes } = getDatabase().prepare('delete from sync_state where table_name = ?').run(RELATIONS_AWAITED)
  return changes > 0
}

/**
 * Deletes the threads that have lost their last moment on this device. They were kept until all relations had been
 * pulled, because the backend could have more moments for them.
 */
function deleteOrphanedThreadsAfterPull() {
  const deletedCount = getDatabase().transaction(() => {
    const wasAwaitingRelations = clearRelationsAwaitedFlag()
    if (!wasAwaitingRelations) return 0
    return deleteOrphanedThreads(getThreadsWithDeletedRelations(), nextWriteTime())
  })()
  if (deletedCount > 0) notifyChangeLogsWritten()
}

/** Returns the ids of the threads that have lost a relation on this device since the last push. */
function getThreadsWithDeletedRelations(): string[] {
  return getDatabase()
    .prepare<[], string>(`
      select distinct thread_id from relations where sync_status = 'dirty' and deleted_at is not null`)
    .pluck()
    .all()
}

/**
 * Tells the analysis which finished days were pulled. Leaves out days that are already analysed, because a new device
 * pulls years of them at once.
 */
function notifyAboutPulledEntriesToAnalyse() {
  const pendingIds = getPendingAutoAnalysisEntries().map(({ entryId }) => entryId)
  const pulledPendingIds = pendingIds.filter((id) => pulledEntryIds.has(id))
  pulledEntryIds.clear()
  notifyFinishedEntriesArrived(pulledPendingIds)
}
