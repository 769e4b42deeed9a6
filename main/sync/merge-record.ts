/**
 * One pulled row meets what is here. A row without unsynced changes gives way to any other version. Only where this device
 * has changed it too do clocks decide, and about the text of a day not even then: that is joined.
 */

import type { EntryRow } from '#db/records/journal.ts'
import { fromStored, type Stored, toStored } from '#db/records/stored.ts'
import { SYNC_STATUS } from '#db/records/sync-columns.ts'
import type { SyncedTable } from '#db/records/synced-tables.ts'
import { type LocalSyncRecord, type PulledRecord, UNREADABLE_TEXT } from '#services/sync/worker-messages.ts'
import { DEFAULT_SETTINGS } from '#shared/settings.ts'
import { db } from '../db/connection.ts'
import { forgetAnalyses, forgetUnsyncedMoments, getEntryDateById } from '../db-ops/entry-analysis.ts'
import { invalidateMomentEmbedding, softDeleteMomentEmbeddings } from '../db-ops/invalidation.ts'
import { leaveFinishedDayToOthers, leaveToOthers, takeBackFromOthers } from '../db-ops/left-to-others.ts'
import { insertAsGiven, tombstone, tombstoneBy, writeTime } from '../db-ops/records.ts'
import { findDouble, giveId } from './doubles.ts'
import { joinDay } from './joined-days.ts'
import { hasSameValues, wasSentFromHere } from './pushed-rows.ts'
import { findMissingParents } from './references.ts'

/** "known" changed nothing here. "waiting" refers to a row that has not come yet, and nothing of it is stored. */
type Merged = 'applied' | 'known' | 'waiting'

/** Inside a transaction. */
export function mergeRecord(table: SyncedTable, { row, unreadable = [] }: PulledRecord): Merged {
  const present = findRow(table, row.id)
  if (present?.updated_at === row.updated_at) return 'known' // this device's own change, coming back
  if (findMissingParents(table, row).length > 0) return 'waiting'
  const double = findDouble(table, row)
  const local = present ?? (double && meetDouble(table, double, row))
  if (!local) {
    insertAsGiven(table, toStored({ ...row, sync_status: SYNC_STATUS.SYNCED }))
    noteUnreadable(table, row.id, unreadable)
    leaveWorkToItsDevice(table, row)
    if (table === 'entry_analysis') followAnalysis(row)
    return 'applied'
  }

  const kept = findKeptFields(table, local, row, unreadable)
  if (kept.length > 0) {
    takeRecord(table, row, { except: kept })
    markDirty(table, row)
    noteUnreadable(
      table,
      row.id,
      unreadable.filter((field) => !kept.includes(field)),
    )
  } else if (local.sync_status !== SYNC_STATUS.SYNCED && !givesWay(table, local, row)) {
    return table === 'entries' || !present ? 'applied' : 'known'
  } else {
    if (present && double) tombstone(table, [double], writeTime(row.updated_at))
    takeRecord(table, row)
    noteUnreadable(table, row.id, unreadable)
    if (local.sync_status === SYNC_STATUS.SYNCED) leaveWorkToItsDevice(table, row)
    if (table === 'entry_analysis') followAnalysis(row, local)
  }
  if (table === 'moments') renewEmbedding(local, row)
  if (row.deleted_at) deleteWhatHangsOn(table, row)
  return 'applied'
}

/** Whoever deleted a day, a thread or a moment elsewhere may not have known all that hangs on it here. */
function deleteWhatHangsOn(table: SyncedTable, { id, updated_at }: LocalSyncRecord) {
  if (table === 'entries') db().prepare('insert or ignore into joined_days values (?)').run(id)
  if (table === 'threads') tombstoneBy('relations', 'thread_id', [id], updated_at)
  if (table === 'moments') tombstoneBy('relations', 'moment_id', [id], updated_at)
}

/**
 * Where the day was written on here, an analysis from elsewhere is of its former text, and goes once all of it has come. One
 * that was taken back there takes along what has been found here since.
 */
function followAnalysis({ entry_id, deleted_at }: LocalSyncRecord, local?: LocalSyncRecord) {
  const entryId = String(entry_id)
  if (!deleted_at)
    db().prepare('insert or ignore into joined_days select entry_id from unsynced_days where entry_id = ?').run(entryId)
  else if (local && !local.deleted_at) forgetUnsyncedMoments(entryId, writeTime())
}

/** Whoever has finished a day or begun its analysis also ends that, and writes the profiles of its threads. */
function leaveWorkToItsDevice(table: SyncedTable, row: LocalSyncRecord) {
  if (table === 'threads' && !row.summary) leaveToOthers(row.id)
  if (table === 'entries') leaveFinishedDayToOthers(row.id)
  if (table !== 'entry_analysis') return
  const entryId = String(row.entry_id)
  const isTheirs = !row.deleted_at && (row.status === 'running' || row.status === 'done')
  if (isTheirs) return leaveToOthers(entryId)
  takeBackFromOthers([entryId])
  if (row.deleted_at) leaveFinishedDayToOthers(entryId) // reopened, and finished again
}

function findRow(table: SyncedTable, id: string): LocalSyncRecord | undefined {
  const stored = db().prepare<[string], Stored<LocalSyncRecord>>(`select * from ${table} where id = ?`).get(id)
  return stored && fromStored<LocalSyncRecord>(stored)
}

function meetDouble(table: SyncedTable, double: string, row: LocalSyncRecord): LocalSyncRecord | undefined {
  if (table === 'entry_analysis') {
    // What an analysis found belongs to its id, so this one can't take the other's. It gives way to the one on the backend.
    const entryId = String(row.entry_id)
    forgetAnalyses([{ entryId, entryDate: getEntryDateById(entryId) ?? '' }], writeTime())
    return undefined
  }
  giveId(table, double, row.id)
  if (table === 'settings') fillInSettings(row)
  return findRow(table, row.id)
}

/** On a new device somebody changed one setting before the others had come. What is still as usual was no choice. */
function fillInSettings(row: LocalSyncRecord) {
  const local = findRow('settings', row.id)
  for (const [column, value] of Object.entries(DEFAULT_SETTINGS)) {
    const isUsual = local?.[column] === (Array.isArray(value) ? JSON.stringify(value) : value)
    if (isUsual && row[column]) db().prepare(`update settings set ${column} = ? where id = ?`).run(row[column], row.id)
  }
}

/** Whether an unsynced row loses against the pulled one. Of a day, this joins both texts. */
function givesWay(table: SyncedTable, local: LocalSyncRecord, row: LocalSyncRecord): boolean {
  if (table === 'entries') return !joinDay(local as unknown as EntryRow, row as unknown as EntryRow)
  if (table === 'moment_embeddings' && row.vector && !local.vector && !local.deleted_at) return true
  if (table === 'entry_analysis' && row.deleted_at) return true // the next attempt has another id
  if (wasSentFromHere(row)) return hasSameValues(row, local)
  return Date.parse(row.updated_at) > Date.parse(local.updated_at)
}

/** What is worth more here than there, and is pushed again: readable texts, and a vector where only a place for one came. */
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

/** Columns that the record does not carry keep their values. */
function takeRecord(table: SyncedTable, row: LocalSyncRecord, { except = [] as string[] } = {}) {
  const stored = toStored({ ...row, sync_status: SYNC_STATUS.SYNCED })
  const columns = Object.keys(stored).filter((column) => column !== 'id' && !except.includes(column))
  const assignments = columns.map((column) => `${column} = @${column}`)
  db()
    .prepare(`update ${table} set ${assignments.join(', ')} where id = @id`)
    .run(stored)
}

function markDirty(table: SyncedTable, { id, updated_at }: LocalSyncRecord) {
  db().prepare(`update ${table} set sync_status = 'dirty', updated_at = ? where id = ?`).run(writeTime(updated_at), id)
}

/** They stay as they are on the backend until somebody here gives them a value. */
function noteUnreadable(table: SyncedTable, id: string, fields: string[]) {
  db().prepare('delete from unreadable_fields where table_name = ? and row_id = ?').run(table, id)
  const note = db().prepare('insert into unreadable_fields values (?, ?, ?)')
  for (const field of fields) note.run(table, id, field)
}

function renewEmbedding(local: LocalSyncRecord, moment: LocalSyncRecord) {
  if (moment.deleted_at) softDeleteMomentEmbeddings([moment.id], moment.updated_at)
  else if (local.name !== moment.name || local.summary !== moment.summary) invalidateMomentEmbedding(moment.id)
}
