/** What the backend holds comes into the journal page by page, and then all who follow the journal hear of it. */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import type { LocalSyncRecord, PulledApplyResult, PulledRecord } from '#services/sync/worker-messages.ts'
import type { DayKey } from '#shared/day-key.ts'
import { db, getCurrentUserId } from '../db/connection.ts'
import { notifyChangeLogsWritten } from '../db-ops/change-notices.ts'
import { getEntryDateById } from '../db-ops/entry-analysis.ts'
import { migratePulledMomentContent } from '../db-ops/moment-content.ts'
import { markSynthesesStaleByPullInTransaction, notifySynthesisWorkAvailable } from '../db-ops/staleness.ts'
import { applyStoredSpellcheckerLanguages } from '../window/stored-languages.ts'
import { mergeRecord } from './merge-record.ts'
import { noteArrival } from './pull-progress.ts'
import { lacksParent } from './references.ts'
import { requireSyncTable } from './sync-store.ts'

export async function applyPulledRecords(table: SyncedTable, records: PulledRecord[]): Promise<PulledApplyResult> {
  if (!getCurrentUserId()) throw new Error('Cannot apply synced records without an active user')
  requireSyncTable(table)
  const result: PulledApplyResult = { applied: 0, conflicts: 0, waiting: [] }
  const applied: LocalSyncRecord[] = []
  const months = db().transaction(() => {
    const days: DayKey[] = []
    for (const record of records) {
      const { row } = record
      if (lacksParent(table, row)) {
        result.waiting.push(row.id)
        continue
      }
      const touched = findChapterDays(table, row)
      if (!mergeRecord(table, record)) continue
      applied.push(row)
      days.push(...touched)
    }
    if (applied.length > 0) noteArrival(table, applied)
    return markSynthesesStaleByPullInTransaction(days)
  })()
  result.applied = applied.length
  result.conflicts = records.length - applied.length - result.waiting.length
  if (applied.length === 0) return result

  if (months.length > 0) notifySynthesisWorkAvailable(months)
  notifyChangeLogsWritten()
  if (table === 'settings') applyStoredSpellcheckerLanguages()
  if (table === 'moments') await migratePulledMomentContent(applied.map(({ id }) => id))
  return result
}

/** The days whose chapters tell of what this record changes. Asked before it is written. */
function findChapterDays(table: SyncedTable, row: LocalSyncRecord): DayKey[] {
  if (table === 'entry_analysis') {
    const day = getEntryDateById(String(row.entry_id))
    return day ? [day] : []
  }
  if (!row.deleted_at) return []
  if (table === 'entries') return [String(row.entry_date)]
  if (table === 'moments') return [String(row.date)]
  if (table !== 'threads') return []
  return db()
    .prepare<[string], DayKey>(`
      select distinct date from moments where deleted_at is null
        and id in (select moment_id from relations where thread_id = ? and deleted_at is null)`)
    .pluck()
    .all(row.id)
}
