/** What the backend holds comes into the journal page by page, and then all who follow the journal hear of it. */

import { setImmediate as nextTurn } from 'node:timers/promises'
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
import { findMissingParents } from './references.ts'
import { requireSyncTable, withoutWaitingForDisk } from './sync-store.ts'

/** Storing what was done in this time takes up to four times as long again, and a keystroke waits for both. */
const TURN_MS = 6

/**
 * Stores as many at once as there is time for. If it fails half-way, what was stored is no news to the next cycle, which
 * reads the same records again.
 */
export async function applyPulledRecords(table: SyncedTable, records: PulledRecord[]): Promise<PulledApplyResult> {
  requireSyncTable(table)
  const result: PulledApplyResult = { applied: 0, conflicts: 0, waiting: [], missing: [] }
  const left = [...records]
  while (left.length > 0) {
    if (!getCurrentUserId()) throw new Error('Cannot apply synced records without an active user')
    const store = db().transaction(() => applyForAWhile(table, left, result))
    const { applied, months } = withoutWaitingForDisk(store)
    if (months.length > 0) notifySynthesisWorkAvailable(months)
    if (applied.length > 0) notifyChangeLogsWritten()
    if (table === 'moments') await migratePulledMomentContent(applied)
    if (left.length > 0) await nextTurn()
  }
  if (table === 'settings' && result.applied > 0) applyStoredSpellcheckerLanguages()
  return result
}

/** Takes the records that it handles out of `left`. */
function applyForAWhile(table: SyncedTable, left: PulledRecord[], result: PulledApplyResult) {
  const turnEnds = performance.now() + TURN_MS
  const applied: string[] = []
  const days: DayKey[] = []
  for (let record = left.shift(); record; record = performance.now() < turnEnds ? left.shift() : undefined) {
    const { row } = record
    const touched = findChapterDays(table, row)
    const merged = mergeRecord(table, record)
    if (merged === 'waiting') {
      result.waiting.push(row.id)
      result.missing.push(...findMissingParents(table, row))
    } else if (merged === 'known') result.conflicts++
    else {
      applied.push(row.id)
      days.push(...touched)
    }
  }
  result.applied += applied.length
  if (applied.length > 0) noteArrival(table, applied)
  return { applied, months: markSynthesesStaleByPullInTransaction(days) }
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
