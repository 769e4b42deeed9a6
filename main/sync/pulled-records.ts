/** Stores pulled rows in the journal, and notifies the windows and the background work that depend on them. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { SyncedTable } from '#db/records/synced-tables.ts'
import type { LocalSyncRecord, PulledApplyResult, PulledRecord } from '#services/sync/worker-messages.ts'
import type { DayKey } from '#shared/day-key.ts'
import { getCurrentUserId, getDatabase } from '../db/connection.ts'
import { notifyChangeLogsWritten } from '../db-ops/change-notices.ts'
import { getEntryDateById } from '../db-ops/entry-analysis.ts'
import { migratePulledMomentContent } from '../db-ops/moment-content.ts'
import { markSynthesesStaleByPullInTransaction, notifySynthesisWorkAvailable } from '../db-ops/staleness.ts'
import { applyStoredSpellcheckerLanguages } from '../window/stored-languages.ts'
import { rememberArrivedRows } from './finish-pull.ts'
import { findMissingParents } from './foreign-keys.ts'
import { mergeRecord } from './merge-record.ts'
import { requireSyncTable, withoutWaitingForDisk } from './sync-store.ts'

/**
 * Milliseconds to merge rows before they are committed and other work gets its turn. The commit can take four times as
 * long again, and a keystroke has to wait for both.
 */
const TURN_MS = 6

/**
 * Stores the records in several short transactions, so that the window stays responsive. If one fails, the next cycle
 * pulls the same records again, and skips those that were stored.
 */
export async function applyPulledRecords(table: SyncedTable, records: PulledRecord[]): Promise<PulledApplyResult> {
  requireSyncTable(table)
  const result: PulledApplyResult = { applied: 0, conflicts: 0, waiting: [], missing: [] }
  const remaining = [...records]
  while (remaining.length > 0) {
    if (!getCurrentUserId()) throw new Error('Cannot apply synced records without an active user')
    const store = getDatabase().transaction(() => applyNextRecords(table, remaining, result))
    const { applied, months } = withoutWaitingForDisk(store)
    if (months.length > 0) notifySynthesisWorkAvailable(months)
    if (applied.length > 0) notifyChangeLogsWritten()
    if (table === 'moments') await migratePulledMomentContent(applied)
    if (remaining.length > 0) await nextTurn()
  }
  if (table === 'settings' && result.applied > 0) applyStoredSpellcheckerLanguages()
  return result
}

/** Merges records until `TURN_MS` have passed, and removes them from `remaining`. */
function applyNextRecords(table: SyncedTable, remaining: PulledRecord[], result: PulledApplyResult) {
  const turnEnds = performance.now() + TURN_MS
  const applied: string[] = []
  const days: DayKey[] = []
  do {
    const record = remaining.shift()
    if (!record) break
    const { row } = record
    const staleDays = findDaysWithStaleChapters(table, row)
    const merged = mergeRecord(table, record)
    if (merged === 'waiting') {
      result.waiting.push(row.id)
      result.missing.push(...findMissingParents(table, row))
    } else if (merged === 'known') result.conflicts++
    else {
      applied.push(row.id)
      days.push(...staleDays)
    }
  } while (performance.now() < turnEnds)
  result.applied += applied.length
  if (applied.length > 0) rememberArrivedRows(table, applied)
  return { applied, months: markSynthesesStaleByPullInTransaction(days) }
}

/**
 * Returns the days whose chapters are out of date after this record. Call this before storing it: deleting a thread
 * also deletes the relations by which its days are found.
 */
function findDaysWithStaleChapters(table: SyncedTable, row: LocalSyncRecord): DayKey[] {
  if (table === 'entry_analysis') {
    const day = getEntryDateById(String(row.entry_id))
    return day ? [day] : []
  }
  if (!row.deleted_at) return []
  if (table === 'entries') return [String(row.entry_date)]
  if (table === 'moments') return [String(row.date)]
  if (table !== 'threads') return []
  return getDatabase()
    .prepare<[string], DayKey>(`
      select distinct date from moments where deleted_at is null
        and id in (select moment_id from relations where thread_id = ? and deleted_at is null)`)
    .pluck()
    .all(row.id)
}
