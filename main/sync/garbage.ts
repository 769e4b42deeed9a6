/**
 * Rows that leave this device for good: old deletions that everyone has seen, and what a device finds missing that was away
 * for longer than the backend remembers deletions. SQLite would take along whatever refers to a removed row, so nothing
 * goes that another row still refers to.
 */

import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import { type LocalSyncRecord, NEVER } from '#services/sync/worker-messages.ts'
import { db } from '../db/connection.ts'
import { notifyChangeLogsWritten } from '../db-ops/change-notices.ts'
import { tombstone, writeTime } from '../db-ops/records.ts'
import { requireGcEpoch } from './cursors.ts'
import { getReferencesFrom, getReferencesTo } from './references.ts'
import { requireSyncTable } from './sync-store.ts'

/** A new analysis of ten years leaves a hundred thousand, and the window is served in between. */
const REMOVED_AT_ONCE = 200

/** Nearly all rows are. The plus keeps SQLite from going through them by the index of this column. */
const IS_SYNCED = "+sync_status = 'synced'"

const isReferredTo = (table: SyncedTable) =>
  [
    '0',
    ...getReferencesTo(table).map(
      (other) => `exists (select 1 from ${other.table} where ${other.column} = ${table}.id)`,
    ),
  ].join(' or ')

/** Removes some old deletions, and answers whether others are left. */
export function garbageCollectLocal(gcEpoch: string): boolean {
  requireGcEpoch(gcEpoch)
  let room = REMOVED_AT_ONCE
  db().transaction(() => {
    for (const table of SYNCED_TABLES.toReversed()) {
      if (room === 0) return
      room -= db()
        .prepare(`
          delete from ${table} where id in (
            select id from ${table} where ${IS_SYNCED} and deleted_at < ? and not (${isReferredTo(table)}) limit ?
          )`)
        .run(gcEpoch, room).changes
    }
  })()
  if (room < REMOVED_AT_ONCE) notifyChangeLogsWritten()
  return room === 0
}

/** Synced rows after the given one, in the order of their ids. */
export function listSyncedRows(
  table: SyncedTable,
  afterId: string | null,
  limit: number,
): Pick<LocalSyncRecord, 'id' | 'deleted_at'>[] {
  return db()
    .prepare<[string, number], Pick<LocalSyncRecord, 'id' | 'deleted_at'>>(`
      select id, deleted_at from ${requireSyncTable(table)} where ${IS_SYNCED} and id > ? order by id limit ?`)
    .all(afterId ?? '', limit)
}

/**
 * These synced rows are not on the backend. What is older than the epoch was deleted elsewhere and goes, unless an unsynced
 * row still needs it. The backend has lost all others, and gets them again.
 */
export function settleMissingRows(table: SyncedTable, ids: string[], gcEpoch: string): void {
  const missing = `${IS_SYNCED} and id in (select value from json_each(@ids))`
  const values = { ids: JSON.stringify(ids), gcEpoch: requireGcEpoch(gcEpoch) }
  db().transaction(() => {
    db()
      .prepare(`
        delete from ${requireSyncTable(table)} where ${missing} and updated_at < @gcEpoch and not (${isReferredTo(table)})`)
      .run(values)
    const now = writeTime()
    const left = db()
      .prepare<[object], string>(
        `update ${table} set sync_status = 'dirty', updated_at = @now where ${missing} returning id`,
      )
      .pluck()
      .all({ ...values, now })
    // Measured against a text that the backend once had, their words would now look as if another device had taken them out.
    if (table === 'entries') {
      db()
        .prepare('delete from unsynced_days where entry_id in (select value from json_each(?))')
        .run(JSON.stringify(left))
    }
  })()
  notifyChangeLogsWritten()
}

/**
 * The backend lacks what this row refers to. If that was deleted, long enough ago to be forgotten there, nobody can reach the
 * row any more, and it goes too. Otherwise the backend gets it again. False when the row refers to nothing in the journal.
 */
export function settleOrphan(table: SyncedTable, id: string): boolean {
  let hasParent = false
  db().transaction(() => {
    for (const { column, parent } of getReferencesFrom(requireSyncTable(table))) {
      const found = db()
        .prepare<[string], Pick<LocalSyncRecord, 'id' | 'deleted_at'>>(
          `select id, deleted_at from ${parent} where id = (select ${column} from ${table} where id = ?)`,
        )
        .get(id)
      hasParent ||= found !== undefined
      if (found?.deleted_at) return tombstone(table, [id], writeTime())
      if (found) settleMissingRows(parent, [found.id], NEVER)
    }
  })()
  notifyChangeLogsWritten()
  return hasParent
}
