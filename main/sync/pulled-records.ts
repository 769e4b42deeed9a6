/** Stores pulled rows in the journal, and notifies the windows and background work of the changes. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { SyncedTable } from '#db/records/synced-tables.ts'
import type { LocalSyncRecord, PulledApplyResult, PulledRecord } from '#services/sync/worker-messages.ts'
import type { DayKey } from '#shared/day-key.ts'
import { getCurrentUserId, getDatabase } from '../db/connection.ts'
import { notifyChangeLogsWritten } from '../db-ops/change-notices.ts'
import {
  markSynthesesStaleForPulledDatesInTransaction,
  notifySynthesisWorkAvailable,
} from '../db-ops/chapter-staleness.ts'
import { getEntryDateById } from '../db-ops/entry-analysis.ts'
import { migratePulledMomentContent } from '../db-ops/moment-content-migration.ts'
import { applyStoredSpellcheckerLanguages } from '../window/stored-languages.ts'
import { noteFollowUpWork } from './follow-up-work.ts'
import { findMissingParents } from './foreign-keys.ts'
import { mergeRecord } from './merge-record.ts'
import { requireSyncTable, withoutWaitingForDisk } from './sync-store.ts'

/**
 * Milliseconds to merge pulled rows before they are committed and other work gets its turn. The commit can take four
 * times as long, and a keystroke has to wait for both.
 */
const TURN_MS = 6

/**
 * Stores pulled records in several short transactions, so that the window stays responsive. If one fails, the next
 * cycle pulls all records again, and skips those that are already stored.
 */
export async function applyPulledRecords(table: SyncedTable, records: PulledRecord[]): Promise<PulledApplyResult> {
  requireSyncTable(table)
  const result: PulledApplyResult = { applied: 0, conflicts: 0, waiting: [], missing: [] }
  const remaining = [...records]
  while (remaining.length > 0) {
    if (!getCurrentUserId()) throw new Error('Cannot apply synced records without an active user')
    const mergeSomeRecords = getDatabase().transaction(() => mergeUntilTurnEnds(table, remaining, result))
    const { appliedIds, staleMonths } = withoutWaitingForDisk(mergeSomeRecords)
    if (staleMonths.length > 0) notifySynthesisWorkAvailable(staleMonths)
    if (appliedIds.length > 0) notifyChangeLogsWritten()
    if (table === 'moments') await migratePulledMomentContent(appliedIds)
    if (remaining.length > 0) await nextTurn()
  }
  if (table === 'settings' && result.applied > 0) applyStoredSpellcheckerLanguages()
  return result
}

/** Merges records until `TURN_MS` have passed. Removes them from `remaining`, and adds their results to `result`. */
function mergeUntilTurnEnds(table: SyncedTable, remaining: PulledRecord[], result: PulledApplyResult) {
  const turnEnd = performance.now() + TURN_MS
  const appliedIds: string[] = []
  const staleDays: DayKey[] = []
  do {
    const record = remaining.shift()
    if (!record) break
    const { row } = record
    // Find these days first: merging a deleted thread also deletes the relations by which its days are found.
    const affectedDays = findDaysWithStaleChapters(table, row)
    const outcome = mergeRecord(table, record)
    if (outcome === 'applied') {
      appliedIds.push(row.id)
      staleDays.push(...affectedDays)
    } else if (outcome === 'waiting') {
      result.waiting.push(row.id)
      result.missing.push(...findMissingParents(table, row))
    } else {
      result.conflicts++
    }
  } while (performance.now() < turnEnd)
  result.applied += appliedIds.length
  if (appliedIds.length > 0) {
    noteFollowUpWork(table, appliedIds)
    if (CHAPTER_TABLES.includes(table)) logChangedChapters(table)
  }
  return { appliedIds, staleMonths: markSynthesesStaleForPulledDatesInTransaction(staleDays) }
}

const CHAPTER_TABLES: SyncedTable[] = ['syntheses', 'monthly_syntheses']

/** Tells the windows to read the chapters again. These tables have no trigger that writes into `change_logs`. */
function logChangedChapters(table: SyncedTable) {
  getDatabase().prepare(`insert into change_logs (table_name, action) values (?, 'upsert')`).run(table)
}

/** Returns the days whose chapters become stale when this pulled row is stored. */
function findDaysWithStaleChapters(table: SyncedTable, row: LocalSyncRecord): DayKey[] {
  if (table === 'entry_analysis') {
    const day = getEntryDateById(String(row.entry_id))
    return day ? [day] : []
  }
  if (!row.deleted_at) return []
  if (table === 'entries') return [String(row.entry_date)]
  if (table === 'moments') return [String(row.date)]
  if (table === 'threads') return findDaysOfThread(row.id)
  return []
}

function findDaysOfThread(threadId: string): DayKey[] {
  return getDatabase()
    .prepare<[string], DayKey>(`
      select distinct date from moments where deleted_at is null
        and id in (select moment_id from relations where thread_id = ? and deleted_at is null)`)
    .pluck()
    .all(threadId)
}
