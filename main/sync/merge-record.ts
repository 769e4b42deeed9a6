/**
 * Merges a pulled row into the journal:
 * - A local row without unsynced changes is replaced by the pulled version, even if that is older.
 * - If the row was changed on this device, too, the later change wins.
 * - If both devices have changed the text of a day, the two texts are merged instead.
 */

import type { EntryRow } from '#db/records/journal.ts'
import { fromStoredRow, type Stored, toStoredRow } from '#db/records/stored.ts'
import { SYNC_STATUS } from '#db/records/sync-columns.ts'
import type { SyncedTable } from '#db/records/synced-tables.ts'
import { type LocalSyncRecord, type PulledRecord, UNREADABLE_TEXT } from '#services/sync/worker-messages.ts'
import { DEFAULT_SETTINGS } from '#shared/settings.ts'
import { getDatabase } from '../db/connection.ts'
import { deleteAnalysisResults, deleteUnsyncedMoments, getEntryDateById } from '../db-ops/entry-analysis.ts'
import { invalidateMomentEmbedding, softDeleteMomentEmbeddings } from '../db-ops/invalidation.ts'
import {
  clearReservations,
  reserveFinishedDayForOtherDevice,
  reserveForOtherDevice,
} from '../db-ops/other-device-reservations.ts'
import { insertStoredRow, nextWriteTime, tombstone, tombstoneRowsBy } from '../db-ops/records.ts'
import { scheduleDayCleanup, scheduleDayCleanupIfUnsynced } from './day-cleanup.ts'
import { changeRowId, findDuplicateId } from './duplicate-rows.ts'
import { findMissingParents } from './foreign-keys.ts'
import { mergeDay } from './merge-day.ts'
import { hasSameValues, isOwnUnconfirmedPush } from './pushed-rows.ts'

/**
 * What happened to a pulled row. "unchanged": it changed nothing on this device. "waiting": it wasn't stored, because
 * it refers to a row that this device doesn't have yet.
 */
type MergeResult = 'applied' | 'unchanged' | 'waiting'

/** Call this inside a transaction. */
export function mergeRecord(table: SyncedTable, record: PulledRecord): MergeResult {
  const { row } = record
  const current = findRow(table, row.id)
  const isKnownVersion = current?.updated_at === row.updated_at
  if (isKnownVersion) return 'unchanged'
  if (findMissingParents(table, row).length > 0) return 'waiting'

  const duplicateId = findDuplicateId(table, row)
  if (current) return mergeIntoLocalRow(table, current, record, duplicateId)
  if (duplicateId) mergeIntoDuplicate(table, duplicateId, record)
  else insertPulledRow(table, record)
  return 'applied'
}

function insertPulledRow(table: SyncedTable, { row, unreadable = [] }: PulledRecord) {
  insertStoredRow(table, toStoredRow({ ...row, sync_status: SYNC_STATUS.SYNCED }))
  rememberUnreadableFields(table, row.id, unreadable)
  updateReservations(table, row)
  if (table === 'entry_analysis') cleanUpAfterPulledAnalysis(row)
}

/**
 * Merges a pulled row into the local row with the same id. If another local row stands for the same thing,
 * `duplicateId` is the id of that row. It is deleted if the pulled row is stored.
 */
function mergeIntoLocalRow(
  table: SyncedTable,
  local: LocalSyncRecord,
  record: PulledRecord,
  duplicateId: string | null,
): MergeResult {
  const { row } = record
  const keptColumns = findKeptColumns(table, local, record)
  if (keptColumns.length > 0) {
    replaceLocalRowExcept(table, record, keptColumns)
    updateDependentRows(table, local, row)
    return 'applied'
  }
  if (hasUnsyncedChanges(local)) {
    const keptVersion = resolveConflict(table, local, row)
    if (keptVersion === 'merged') return 'applied'
    if (keptVersion === 'local') return 'unchanged'
  }
  if (duplicateId) tombstone(table, [duplicateId], nextWriteTime(row.updated_at))
  replaceLocalRow(table, local, record)
  updateDependentRows(table, local, row)
  return 'applied'
}

/**
 * Decides which version of a row is kept if it was changed both on this device and on another one. The texts of a day
 * are merged if possible. If the result is "merged", this function has already stored the merged version.
 */
function resolveConflict(
  table: SyncedTable,
  local: LocalSyncRecord,
  pulled: LocalSyncRecord,
): 'local' | 'pulled' | 'merged' {
  if (table === 'entries') {
    const isMerged = mergeDay(local as unknown as EntryRow, pulled as unknown as EntryRow)
    return isMerged ? 'merged' : 'pulled'
  }
  return shouldReplaceLocalChanges(table, local, pulled) ? 'pulled' : 'local'
}

/**
 * Merges a pulled row into a local row that has another id but stands for the same thing, such as the entry of the same
 * day. The local row then gets the pulled id.
 */
function mergeIntoDuplicate(table: SyncedTable, duplicateId: string, record: PulledRecord) {
  if (table === 'entry_analysis') {
    replaceAnalysisOfSameDay(record)
    return
  }
  const { row } = record
  changeRowId(table, duplicateId, row.id)
  if (table === 'settings') replaceDefaultSettings(row)
  const local = findRow(table, row.id)
  if (local) mergeIntoLocalRow(table, local, record, null)
}

/**
 * Deletes the local analysis of a day with all its results, and stores the pulled one. The two can't be merged, because
 * the id of an analysis identifies one run of the analysis.
 */
function replaceAnalysisOfSameDay(record: PulledRecord) {
  const entryId = String(record.row.entry_id)
  const entry = { entryId, entryDate: getEntryDateById(entryId) ?? '' }
  deleteAnalysisResults([entry], nextWriteTime(), { isDuringPull: true })
  insertPulledRow('entry_analysis', record)
}

const hasUnsyncedChanges = (local: LocalSyncRecord) => local.sync_status !== SYNC_STATUS.SYNCED

function replaceLocalRow(table: SyncedTable, local: LocalSyncRecord, { row, unreadable = [] }: PulledRecord) {
  overwriteWithPulledRow(table, row)
  rememberUnreadableFields(table, row.id, unreadable)
  // A reservation leaves the work on a day or thread to another device. If the row has unsynced changes, this device is
  // probably doing that work itself, so don't change the reservations.
  const isWorkedOnByThisDevice = hasUnsyncedChanges(local)
  if (!isWorkedOnByThisDevice) updateReservations(table, row)
  if (table === 'entry_analysis') cleanUpAfterPulledAnalysis(row, local)
}

/** Stores a pulled row, but keeps the local values of some columns. These values are pushed again. */
function replaceLocalRowExcept(table: SyncedTable, { row, unreadable = [] }: PulledRecord, keptColumns: string[]) {
  overwriteWithPulledRow(table, row, { except: keptColumns })
  getDatabase()
    .prepare(`update ${table} set sync_status = 'dirty', updated_at = ? where id = ?`)
    .run(nextWriteTime(row.updated_at), row.id)
  const stillUnreadable = unreadable.filter((field) => !keptColumns.includes(field))
  rememberUnreadableFields(table, row.id, stillUnreadable)
}

/**
 * Deletes what belongs to a moment, a thread or a day that another device has deleted. That device could only delete
 * what it had already pulled. Also invalidates the embedding of a changed moment.
 */
function updateDependentRows(table: SyncedTable, local: LocalSyncRecord, row: LocalSyncRecord) {
  if (table === 'moments') invalidateEmbeddingIfChanged(local, row)
  if (!row.deleted_at) return
  if (table === 'entries') scheduleDayCleanup(row.id)
  if (table === 'threads') tombstoneRowsBy('relations', 'thread_id', [row.id], row.updated_at)
  if (table === 'moments') tombstoneRowsBy('relations', 'moment_id', [row.id], row.updated_at)
}

function invalidateEmbeddingIfChanged(local: LocalSyncRecord, moment: LocalSyncRecord) {
  if (moment.deleted_at) softDeleteMomentEmbeddings([moment.id], moment.updated_at)
  else if (local.name !== moment.name || local.summary !== moment.summary) invalidateMomentEmbedding(moment.id)
}

/**
 * Handles a pulled change of a day's analysis:
 * - If the day has unsynced changes on this device, the pulled analysis belongs to an earlier text. It is deleted after
 *   the pull, together with its moments.
 * - If another device has deleted the analysis, the moments that this device has found since are deleted, too.
 */
function cleanUpAfterPulledAnalysis({ entry_id, deleted_at }: LocalSyncRecord, local?: LocalSyncRecord) {
  const entryId = String(entry_id)
  if (deleted_at) {
    const isDeletionNew = local && !local.deleted_at
    if (isDeletionNew) deleteUnsyncedMoments(entryId, nextWriteTime())
  } else {
    scheduleDayCleanupIfUnsynced(entryId)
  }
}

/**
 * Reserves a day or thread for the device that already works on it, so that two devices don't do the same work. The
 * device on which a day was finished also analyses the day, and writes the profiles of its new threads.
 */
function updateReservations(table: SyncedTable, row: LocalSyncRecord) {
  const isThreadWithoutProfile = table === 'threads' && !row.summary
  if (isThreadWithoutProfile) reserveForOtherDevice(row.id)
  if (table === 'entries') reserveFinishedDayForOtherDevice(row.id)
  if (table === 'entry_analysis') updateReservationOfAnalysedDay(row)
}

function updateReservationOfAnalysedDay({ entry_id, status, deleted_at }: LocalSyncRecord) {
  const entryId = String(entry_id)
  const isAnalysedByOtherDevice = !deleted_at && (status === 'running' || status === 'done')
  if (isAnalysedByOtherDevice) reserveForOtherDevice(entryId)
  else clearReservations([entryId])
  // If the analysis was deleted, another device has reopened the day. If the day is finished again by now, that device
  // also makes the new analysis.
  if (deleted_at) reserveFinishedDayForOtherDevice(entryId)
}

function findRow(table: SyncedTable, id: string): LocalSyncRecord | undefined {
  const stored = getDatabase().prepare<[string], Stored<LocalSyncRecord>>(`select * from ${table} where id = ?`).get(id)
  return stored && fromStoredRow<LocalSyncRecord>(stored)
}

/**
 * Replaces each local setting that still has its default value with the pulled value. On a new device, the user may
 * change one setting before the first pull. That change must not reset the other settings on all devices.
 */
function replaceDefaultSettings(pulled: LocalSyncRecord) {
  const local = findRow('settings', pulled.id)
  for (const [column, defaultValue] of Object.entries(DEFAULT_SETTINGS)) {
    const storedDefault = Array.isArray(defaultValue) ? JSON.stringify(defaultValue) : defaultValue
    if (!pulled[column] || local?.[column] !== storedDefault) continue
    getDatabase().prepare(`update settings set ${column} = ? where id = ?`).run(pulled[column], pulled.id)
  }
}

function shouldReplaceLocalChanges(table: SyncedTable, local: LocalSyncRecord, pulled: LocalSyncRecord): boolean {
  const isVectorMissing = table === 'moment_embeddings' && !local.vector && !local.deleted_at
  if (isVectorMissing && pulled.vector) return true
  // A deleted analysis is never restored, because the next analysis of the same day gets a new row.
  if (table === 'entry_analysis' && pulled.deleted_at) return true
  if (isOwnUnconfirmedPush(pulled)) {
    const isUnchangedSincePush = hasSameValues(pulled, local)
    return isUnchangedSincePush
  }
  return Date.parse(pulled.updated_at) > Date.parse(local.updated_at)
}

/**
 * Returns the columns that keep their local values when the pulled row is stored. These values are then pushed again.
 * They are:
 * - texts that this device has, but can't decrypt in the pulled row;
 * - the vector of a moment, if the pulled row has none yet.
 */
function findKeptColumns(
  table: SyncedTable,
  local: LocalSyncRecord,
  { row: pulled, unreadable = [] }: PulledRecord,
): string[] {
  if (pulled.deleted_at || local.deleted_at) return []
  if (table === 'moment_embeddings' && canKeepLocalVector(local, pulled)) return ['status', 'vector']

  const isReadableLocally = (field: string) => local[field] && local[field] !== UNREADABLE_TEXT
  const keptFields = unreadable.filter(isReadableLocally)
  const isTextKept = table === 'entries' && keptFields.includes('content')
  return isTextKept ? ['content', 'word_count', 'is_finished'] : keptFields
}

/**
 * Returns whether the local vector is still useful: the pulled row has none, and belongs to the same embedding model.
 */
function canKeepLocalVector(local: LocalSyncRecord, pulled: LocalSyncRecord): boolean {
  return Boolean(local.vector) && !pulled.vector && local.model === pulled.model
}

/** Stores a pulled row over the local one. Columns that the pulled row doesn't have keep their values. */
function overwriteWithPulledRow(table: SyncedTable, row: LocalSyncRecord, { except = [] as string[] } = {}) {
  const stored = toStoredRow({ ...row, sync_status: SYNC_STATUS.SYNCED })
  const columns = Object.keys(stored).filter((column) => column !== 'id' && !except.includes(column))
  const assignments = columns.map((column) => `${column} = @${column}`)
  getDatabase()
    .prepare(`update ${table} set ${assignments.join(', ')} where id = @id`)
    .run(stored)
}

/**
 * Remembers which fields of a row this device can't decrypt. Pushes leave these fields out, so that they stay as they
 * are on the backend. A field is pushed again once the user has given it a new value on this device.
 */
function rememberUnreadableFields(table: SyncedTable, id: string, fields: string[]) {
  getDatabase().prepare('delete from unreadable_fields where table_name = ? and row_id = ?').run(table, id)
  const insertField = getDatabase().prepare('insert into unreadable_fields values (?, ?, ?)')
  for (const field of fields) insertField.run(table, id, field)
}
