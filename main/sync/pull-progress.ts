/**
 * What has to wait until a pull is complete. Half of a pull can show a finished day without its analysis, a thread without
 * its moments, or a text without its photos.
 */

import { RELATIONS_AWAITED } from '#db/records/local-state.ts'
import type { SyncedTable } from '#db/records/synced-tables.ts'
import type { TablePullResult } from '#services/sync/worker-messages.ts'
import { db } from '../db/connection.ts'
import { notifyChangeLogsWritten, notifyFinishedEntriesArrived } from '../db-ops/change-notices.ts'
import { getPendingAutoAnalysisEntries } from '../db-ops/entry-analysis.ts'
import { writeTime } from '../db-ops/records.ts'
import { deleteOrphanedThreads } from '../db-ops/threads.ts'
import { settleJoinedDays } from './joined-days.ts'
import { hasPulledForAnalysis } from './results.ts'

/** Days that came with this pull or an earlier one that broke off. */
const arrivedDays = new Set<string>()

/** Inside the transaction that stored these rows. */
export function noteArrival(table: SyncedTable, ids: string[]): void {
  if (table === 'entries') for (const id of ids) arrivedDays.add(id)
  if (table === 'threads')
    db().prepare('insert or ignore into sync_state (table_name) values (?)').run(RELATIONS_AWAITED)
  // No trigger watches chapters.
  if (table === 'syntheses' || table === 'monthly_syntheses') {
    db().prepare(`insert into change_logs (table_name, action) values (?, 'upsert')`).run(table)
  }
}

/** After all tables were read, and before the first row is pushed. */
export async function finishPull(results: TablePullResult[]): Promise<void> {
  const relations = results.find(({ table }) => table === 'relations')
  if (relations?.status === 'success' && relations.waiting === 0) endWaitForRelations()
  if (!hasPulledForAnalysis(results)) return
  await settleJoinedDays()
  announceFinishedEntries()
}

/** Meanwhile no thread was deleted, not even one that lost its last moment here. */
function endWaitForRelations() {
  const deleted = db().transaction(() => {
    const { changes } = db().prepare('delete from sync_state where table_name = ?').run(RELATIONS_AWAITED)
    if (changes === 0) return 0
    const bereaved = db()
      .prepare<[], string>(`
        select distinct thread_id from relations where sync_status = 'dirty' and deleted_at is not null`)
      .pluck()
      .all()
    return deleteOrphanedThreads(bereaved, writeTime())
  })()
  if (deleted > 0) notifyChangeLogsWritten()
}

/** Only those that nobody has analysed: a new device gets ten years of finished days at once. */
function announceFinishedEntries() {
  const waiting = getPendingAutoAnalysisEntries().map(({ entryId }) => entryId)
  const arrived = waiting.filter((id) => arrivedDays.has(id))
  arrivedDays.clear()
  notifyFinishedEntriesArrived(arrived)
}
