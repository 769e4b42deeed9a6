/** Stores pulled rows in the journal, and notifies the windows and background work of the changes. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { SyncedTable } from '#db/records/synced-tables.ts'
import type { LocalSyncRecord, PulledApplyResult, PulledRecord } from '#services/sync/worker-messages.ts'
import type { DayKey } from '#shared/day-key.ts'
import { getCurrentUserId, getDatabase } from '../db/connection.ts'
import { notifyChangeLogsWritten } from '../db-ops/change-notices.ts'
import { markSynthesesStaleOnThisDevice, notifySynthesisWorkAvailable } from '../db-ops/chapter-staleness.ts'
import { getEntryDateById } from '../db-ops/entry-analysis.ts'
import { migratePulledMomentContent } from '../db-ops/moment-content-migration.ts'
import { getDatesOfThread } from '../db-ops/threads.ts'
import { applyStoredSpellcheckerLanguages } from '../window/stored-languages.ts'
import { findMissingParents } from './foreign-keys.ts'
import { mergeRecord } from './merge-record.ts'
import { requireSyncTable, withoutWaitingForDisk } from './sync-store.ts'
import { planWorkAfterPull } from './work-after-pull.ts'

/**
 * For how many milliseconds pulled rows are merged before they are committed and other work gets its turn. The commit
 * can take four times as long, and a keystroke has to wait for both.
 */
const TURN_MS = 6

/**
 * Stores pulled records in several short transactions, so that the window stays responsive. If one fails, the next
 * cycle pulls all records again, and skips those that are already stored.
 */
export async function applyPulledRecords(table: SyncedTable, records: PulledRecord[]): Promise<PulledApplyResult> {
  requireSyncTable(table)
  const result: PulledApplyResult = { applied: 0, conflicts: 0, waiting: [], missing: [] }
  let remaining = records
  while (remaining.length > 0) {
    if (!getCurrentUserId()) throw new Error('Cannot apply synced records without an active user')
    const { appliedIds, staleMonths, laterRecords } = withoutWaitingForDisk(() =>
      applyFirstRecords(table, remaining, result),
    )
    remaining = laterRecords
    if (staleMonths.length > 0) notifySynthesisWorkAvailable(staleMonths)
    if (appliedIds.length > 0) notifyChangeLogsWritten()
    if (table === 'moments') await migratePulledMomentContent(appliedIds)
    if (remaining.length > 0) await nextTurn()
  }
  if (table === 'settings' && result.applied > 0) applyStoredSpellcheckerLanguages()
  return result
}

/** Applies as many records as there is time for, in one transaction. Returns the others as `laterRecords`. */
function applyFirstRecords(table: SyncedTable, records: PulledRecord[], result: PulledApplyResult) {
  return getDatabase().transaction(() => {
    const { appliedIds, staleDays, laterRecords } = mergeUntilTurnEnds(table, records, result)
    if (appliedIds.length > 0) {
      planWorkAfterPull(table, appliedIds)
      if (CHAPTER_TABLES.includes(table)) addTableToChangeLog(table)
    }
    const staleMonths = markSynthesesStaleOnThisDevice(staleDays)
    return { appliedIds, staleMonths, laterRecords }
  })()
}

/** Merges records until `TURN_MS` have passed, and adds their outcomes to `result`. */
function mergeUntilTurnEnds(table: SyncedTable, records: PulledRecord[], result: PulledApplyResult) {
  const turnEnd = performance.now() + TURN_MS
  const appliedIds: string[] = []
  const staleDays: DayKey[] = []
  let mergedCount = 0
  for (const record of records) {
    // Find the affected days before the merge: merging a deleted thread also deletes the relations by which its days
    // are found.
    const affectedDays = findDaysWithStaleChapters(table, record.row)
    const isApplied = mergeAndCount(table, record, result)
    if (isApplied) {
      appliedIds.push(record.row.id)
      staleDays.push(...affectedDays)
    }
    mergedCount++
    if (performance.now() >= turnEnd) break
  }
  return { appliedIds, staleDays, laterRecords: records.slice(mergedCount) }
}

/**
 * Merges a record, and adds the outcome to `result`. Returns whether the record has changed something on this device.
 */
function mergeAndCount(table: SyncedTable, record: PulledRecord, result: PulledApplyResult): boolean {
  const outcome = mergeRecord(table, record)
  if (outcome === 'applied') result.applied++
  if (outcome === 'unchanged') result.conflicts++
  if (outcome === 'waiting') {
    result.waiting.push(record.row.id)
    result.missing.push(...findMissingParents(table, record.row))
  }
  return outcome === 'applied'
}

const CHAPTER_TABLES: SyncedTable[] = ['syntheses', 'monthly_syntheses']

/**
 * Tells the windows to read the chapters again. The tables of the chapters have no trigger that writes into
 * `change_logs`, so this function does it.
 */
function addTableToChangeLog(table: SyncedTable) {
  getDatabase().prepare(`insert into change_logs (table_name, action) values (?, 'upsert')`).run(table)
}

/** Returns the days whose chapters become stale when this pulled row is stored. */
function findDaysWithStaleChapters(table: SyncedTable, row: LocalSyncRecord): DayKey[] {
  const isDeletion = Boolean(row.deleted_at)
  const makesChaptersStale = isDeletion || table === 'entry_analysis'
  return makesChaptersStale ? findDaysOfRow(table, row) : []
}

function findDaysOfRow(table: SyncedTable, row: LocalSyncRecord): DayKey[] {
  switch (table) {
    case 'entry_analysis': {
      const day = getEntryDateById(String(row.entry_id))
      return day ? [day] : []
    }
    case 'entries':
      return [String(row.entry_date)]
    case 'moments':
      return [String(row.date)]
    case 'threads':
      return getDatesOfThread(row.id)
    default:
      return []
  }
}
