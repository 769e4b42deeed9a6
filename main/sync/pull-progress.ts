/**
 * What has to wait until a pull is complete. Half of a pull can show a finished day without its analysis, a thread without
 * its moments, or a text without its photos.
 */

import { RELATIONS_AWAITED } from '#db/records/local-state.ts'
import type { SyncedTable } from '#db/records/synced-tables.ts'
import type { TablePullResult } from '#services/sync/worker-messages.ts'
import { db } from '../db/connection.ts'
import { notifyFinishedEntriesArrived } from '../db-ops/change-notices.ts'
import { settleJoinedDays } from './joined-days.ts'
import { hasPulledForAnalysis } from './results.ts'

const finishedEntries = new Set<string>()

/** Inside the transaction that stored these rows. */
export function noteArrival(table: SyncedTable, ids: string[]): void {
  if (table === 'entries') for (const id of ids) finishedEntries.add(id)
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
  if (relations?.status === 'success' && relations.waiting === 0) {
    db().prepare('delete from sync_state where table_name = ?').run(RELATIONS_AWAITED)
  }
  if (!hasPulledForAnalysis(results)) return
  await settleJoinedDays()
  announceFinishedEntries()
}

function announceFinishedEntries() {
  const finished = db()
    .prepare<[string], string>(`
      select id from entries
      where id in (select value from json_each(?)) and is_finished and deleted_at is null order by entry_date`)
    .pluck()
    .all(JSON.stringify([...finishedEntries]))
  finishedEntries.clear()
  notifyFinishedEntriesArrived(finished)
}
