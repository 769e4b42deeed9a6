/**
 * Merges a pulled row into the journal:
 * - A local row without unsynced changes is replaced by the pulled version, even if that is older.
 * - If this device has changed the row too, the later change wins.
 * - If both have changed the text of a day, the two texts are joined instead.
 */

import type { EntryRow } from '#db/records/journal.ts'
import { fromStored, type Stored, toStored } from '#db/records/stored.ts'
import { SYNC_STATUS } from '#db/records/sync-columns.ts'
import type { SyncedTable } from '#db/records/synced-tables.ts'
import { type LocalSyncRecord, type PulledRecord, UNREADABLE_TEXT } from '#services/sync/worker-messages.ts'
import { DEFAULT_SETTINGS } from '#shared/settings.ts'
import { getDatabase } from '../db/connection.ts'
import { forgetAnalyses, forgetUnsyncedMoments, getEntryDateById } from '../db-ops/entry-analysis.ts'
import { invalidateMomentEmbedding, softDeleteMomentEmbeddings } from '../db-ops/invalidation.ts'
import {
  clearReservations,
  reserveFinishedDayForOtherDevice,
  reserveForOtherDevice,
} from '../db-ops/other-device-reservations.ts'
import { insertStoredRow, nextWriteTime, tombstone, tombstoneRowsBy } from '../db-ops/records.ts'
import { changeRowId, findDuplicateId } from './duplicate-rows.ts'
import { findMissingParents } from './foreign-keys.ts'
import { joinDay } from './joined-days.ts'
import { hasSameValues, isOwnUnconfirmedPush } from './pushed-rows.ts'

/**
 * What became of a pulled row. "known": it changed nothing on this device. "waiting": it wasn't stored, because it
 * refers to a row that hasn't arrived yet.
 */
type MergeResult = 'applied' | 'known' | 'waiting'

/** Call this inside a transaction. */
export function mergeRecord(table: SyncedTable, { row, unreadable = [] }: PulledRecord): MergeResult {
  const current = findRow(table, row.id)
  if (current?.updated_at === row.updated_at) return 'known' // this device's own change, coming back
  if (findMissingParents(table, row).length > 0) return 'waiting'
  const duplicateId = findDuplicateId(table, row)
  const local = current ?? (duplicateId && resolveDuplicate(table, duplicateId, row))
  if (!local) {
    insertStoredRow(table, toStored({ ...row, sync_status: SYNC_STATUS.SYNCED }))
    rememberUnreadableFields(table, row.id, unreadable)
    leaveAnalysisToOtherDevice(table, row)
    if (table === 'entry_analysis') cleanUpAfterPulledAnalysis(row)
    return 'applied'
  }

  const keptFields = findKeptFields(table, local, row, unreadable)
  if (keptFields.length > 0) {
    storePulledRow(table, row, { except: keptFields })
    markDirty(table, row)
    rememberUnreadableFields(
      table,
      row.id,
      unreadable.filter((field) => !keptFields.includes(field)),
    )
  } else {
    const hasChanges = local.sync_status !== SYNC_STATUS.SYNCED
    if (hasChanges && table === 'entries') {
      if (joinDay(local as unknown as EntryRow, row as unknown as EntryRow)) return 'applied'
    } else if (hasChanges && !shouldReplaceChanges(table, local, row)) {
      return current ? 'known' : 'applied'
    }
    if (current && duplicateId) tombstone(table, [duplicateId], nextWriteTime(row.updated_at))
    storePulledRow(table, row)
    rememberUnreadableFields(table, row.id, unreadable)
    if (!hasChanges) leaveAnalysisToOtherDevice(table, row)
    if (table === 'entry_analysis') cleanUpAfterPulledAnalysis(row, local)
  }
  if (table === 'moments') invalidateEmbeddingIfChanged(local, row)
  if (row.deleted_at) deleteDependentRows(table, row)
  return 'applied'
}

/**
 * Deletes the rows that belong to a day, a thread or a moment that another device has deleted. That device may not have
 * known all of them. Those of a day are deleted in `finishJoinedDays`, once the pull is complete.
 */
function deleteDependentRows(table: SyncedTable, { id, updated_at }: LocalSyncRecord) {
  if (table === 'entries') getDatabase().prepare('insert or ignore into joined_days values (?)').run(id)
  if (table === 'threads') tombstoneRowsBy('relations', 'thread_id', [id], updated_at)
  if (table === 'moments') tombstoneRowsBy('relations', 'moment_id', [id], updated_at)
}

/**
 * Handles a pulled change of a day's analysis:
 * - If the day has unsynced changes on this device, an analysis from another device belongs to an earlier text.
 *   `finishJoinedDays` deletes it once all of it has been pulled.
 * - If another device has deleted the analysis, the moments that this device has found since are deleted too.
 */
function cleanUpAfterPulledAnalysis({ entry_id, deleted_at }: LocalSyncRecord, local?: LocalSyncRecord) {
  const entryId = String(entry_id)
  if (!deleted_at)
    getDatabase()
      .prepare('insert or ignore into joined_days select entry_id from unsynced_days where entry_id = ?')
      .run(entryId)
  else if (local && !local.deleted_at) forgetUnsyncedMoments(entryId, nextWriteTime())
}

/**
 * Notes which days and threads this device leaves to another one, so that both don't do the same work. The device on
 * which a day was finished, or its analysis started, also completes the analysis and writes the profiles of its
 * threads.
 */
function leaveAnalysisToOtherDevice(table: SyncedTable, row: LocalSyncRecord) {
  if (table === 'threads' && !row.summary) reserveForOtherDevice(row.id)
  if (table === 'entries') reserveFinishedDayForOtherDevice(row.id)
  if (table !== 'entry_analysis') return
  const entryId = String(row.entry_id)
  const isAnalysedElsewhere = !row.deleted_at && (row.status === 'running' || row.status === 'done')
  if (isAnalysedElsewhere) return reserveForOtherDevice(entryId)
  clearReservations([entryId])
  if (row.deleted_at) reserveFinishedDayForOtherDevice(entryId) // the day was reopened there, and perhaps finished again
}

function findRow(table: SyncedTable, id: string): LocalSyncRecord | undefined {
  const stored = getDatabase().prepare<[string], Stored<LocalSyncRecord>>(`select * from ${table} where id = ?`).get(id)
  return stored && fromStored<LocalSyncRecord>(stored)
}

/** Gives the local duplicate of a pulled row the pulled id, and returns it. An analysis is deleted instead. */
function resolveDuplicate(table: SyncedTable, duplicateId: string, row: LocalSyncRecord): LocalSyncRecord | undefined {
  if (table === 'entry_analysis') {
    // Two attempts to analyse a day are told apart by their ids, so the local one can't take the id of the other. The
    // local one is deleted instead, with everything that it has found.
    const entryId = String(row.entry_id)
    forgetAnalyses([{ entryId, entryDate: getEntryDateById(entryId) ?? '' }], nextWriteTime())
    return undefined
  }
  changeRowId(table, duplicateId, row.id)
  if (table === 'settings') replaceDefaultSettings(row)
  return findRow(table, row.id)
}

/**
 * Takes over the pulled values of the settings that still have their defaults here. On a new device, the user may have
 * changed one setting before the first pull, and must not lose the others by that.
 */
function replaceDefaultSettings(row: LocalSyncRecord) {
  const local = findRow('settings', row.id)
  for (const [column, value] of Object.entries(DEFAULT_SETTINGS)) {
    const isDefault = local?.[column] === (Array.isArray(value) ? JSON.stringify(value) : value)
    if (isDefault && row[column])
      getDatabase().prepare(`update settings set ${column} = ? where id = ?`).run(row[column], row.id)
  }
}

/** Whether the pulled row replaces a local one that has unsynced changes. */
function shouldReplaceChanges(table: SyncedTable, local: LocalSyncRecord, row: LocalSyncRecord): boolean {
  if (table === 'moment_embeddings' && row.vector && !local.vector && !local.deleted_at) return true
  if (table === 'entry_analysis' && row.deleted_at) return true // it can't be revived: the next attempt has another id
  if (isOwnUnconfirmedPush(row)) return hasSameValues(row, local)
  return Date.parse(row.updated_at) > Date.parse(local.updated_at)
}

/**
 * Returns the columns that keep their local values, which are then pushed again: texts that arrived unreadable, and a
 * vector if the pulled row has none yet.
 */
function findKeptFields(
  table: SyncedTable,
  local: LocalSyncRecord,
  row: LocalSyncRecord,
  unreadable: string[],
): string[] {
  if (row.deleted_at || local.deleted_at) return []
  if (table === 'moment_embeddings' && local.vector && !row.vector && local.model === row.model) {
    return ['status', 'vector']
  }
  const readable = unreadable.filter((field) => local[field] && local[field] !== UNREADABLE_TEXT)
  return table === 'entries' && readable.includes('content') ? ['content', 'word_count', 'is_finished'] : readable
}

/** Stores a pulled row over the local one. Columns that the pulled row doesn't have keep their values. */
function storePulledRow(table: SyncedTable, row: LocalSyncRecord, { except = [] as string[] } = {}) {
  const stored = toStored({ ...row, sync_status: SYNC_STATUS.SYNCED })
  const columns = Object.keys(stored).filter((column) => column !== 'id' && !except.includes(column))
  const assignments = columns.map((column) => `${column} = @${column}`)
  getDatabase()
    .prepare(`update ${table} set ${assignments.join(', ')} where id = @id`)
    .run(stored)
}

function markDirty(table: SyncedTable, { id, updated_at }: LocalSyncRecord) {
  getDatabase()
    .prepare(`update ${table} set sync_status = 'dirty', updated_at = ? where id = ?`)
    .run(nextWriteTime(updated_at), id)
}

/**
 * Remembers which fields of a row this device can't decrypt. Pushes leave them out, so that they stay as they are on
 * the backend, until the user gives them a new value on this device.
 */
function rememberUnreadableFields(table: SyncedTable, id: string, fields: string[]) {
  getDatabase().prepare('delete from unreadable_fields where table_name = ? and row_id = ?').run(table, id)
  const insert = getDatabase().prepare('insert into unreadable_fields values (?, ?, ?)')
  for (const field of fields) insert.run(table, id, field)
}

function invalidateEmbeddingIfChanged(local: LocalSyncRecord, moment: LocalSyncRecord) {
  if (moment.deleted_at) softDeleteMomentEmbeddings([moment.id], moment.updated_at)
  else if (local.name !== moment.name || local.summary !== moment.summary) invalidateMomentEmbedding(moment.id)
}
