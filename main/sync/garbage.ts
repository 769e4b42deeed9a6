/**
 * Deletes rows permanently from this device:
 * - tombstones (soft-deleted rows) that no device needs any more;
 * - rows that other devices have deleted while this device was offline, if the backend has already removed their
 *   tombstones.
 *
 * A row is kept as long as another row refers to it, because SQLite would delete that row, too.
 */

import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import type { LocalSyncRecord } from '#services/sync/worker-messages.ts'
import { getDatabase } from '../db/connection.ts'
import { notifyChangeLogsWritten } from '../db-ops/change-notices.ts'
import { nextWriteTime, tombstone } from '../db-ops/records.ts'
import { requireGcEpoch } from './cursors.ts'
import { type ForeignKey, getForeignKeysOf, getForeignKeysTo } from './foreign-keys.ts'
import { requireSyncTable } from './sync-store.ts'

type IdAndDeletion = Pick<LocalSyncRecord, 'id' | 'deleted_at'>

/**
 * How many tombstones (soft-deleted rows) to delete in one call. There can be 100,000, for example after ten years of
 * entries were analysed again. Deleting all of them at once would block the window.
 */
const GC_BATCH_SIZE = 200

/**
 * The plus keeps SQLite from using the index on `sync_status`. With this index, the query would be slow, because nearly
 * all rows are synced.
 */
const IS_SYNCED_SQL = "+sync_status = 'synced'"

/** Returns the SQL condition that is true for rows that another row refers to. */
function isReferencedSql(table: SyncedTable): string {
  const conditions = getForeignKeysTo(table).map(
    (key) => `exists (select 1 from ${key.table} where ${key.column} = ${table}.id)`,
  )
  return conditions.join(' or ') || 'false'
}

/** Permanently removes some of the rows that were soft-deleted before `gcEpoch`. Returns whether there may be more. */
export function garbageCollectLocal(gcEpoch: string): boolean {
  requireGcEpoch(gcEpoch)
  let quota = GC_BATCH_SIZE
  getDatabase().transaction(() => {
    // Start with the tables that refer to others. A row can only be deleted after the rows that refer to it.
    for (const table of SYNCED_TABLES.toReversed()) {
      if (quota === 0) return
      quota -= deleteOldTombstones(table, gcEpoch, quota)
    }
  })()
  const hasDeletedRows = quota < GC_BATCH_SIZE
  if (hasDeletedRows) notifyChangeLogsWritten()
  const mayHaveMore = quota === 0
  return mayHaveMore
}

function deleteOldTombstones(table: SyncedTable, gcEpoch: string, limit: number): number {
  return getDatabase()
    .prepare(`
      delete from ${table} where id in (
        select id from ${table} where ${IS_SYNCED_SQL} and deleted_at < ? and not (${isReferencedSql(table)}) limit ?
      )`)
    .run(gcEpoch, limit).changes
}

export function listSyncedRows(table: SyncedTable, afterId: string | null, limit: number): IdAndDeletion[] {
  return getDatabase()
    .prepare<[string, number], IdAndDeletion>(`
      select id, deleted_at from ${requireSyncTable(table)} where ${IS_SYNCED_SQL} and id > ? order by id limit ?`)
    .all(afterId ?? '', limit)
}

/**
 * Handles synced rows that the backend doesn't have. The backend has permanently removed deleted rows from before
 * `gcEpoch`, so there are two cases:
 * - Rows from before this time were deleted on another device. They are deleted on this device, too, unless another row
 *   still refers to them.
 * - All other rows were lost by the backend. They become dirty, so that they are pushed again.
 */
export function deleteOrMarkAsDirty(table: SyncedTable, ids: string[], gcEpoch: string): void {
  requireSyncTable(table)
  requireGcEpoch(gcEpoch)
  getDatabase().transaction(() => {
    deleteRowsFromBeforeEpoch(table, ids, gcEpoch)
    markLostRowsAsDirty(table, ids)
  })()
}

/** Marks synced rows as dirty, because the backend has lost them or their files. Then they are pushed again. */
export function markLostRowsAsDirty(table: SyncedTable, ids: string[]): void {
  requireSyncTable(table)
  getDatabase().transaction(() => {
    const dirtyIds = markSyncedRowsAsDirty(table, ids)
    if (table === 'entries') deleteMergeBases(dirtyIds)
  })()
  notifyChangeLogsWritten()
}

function deleteRowsFromBeforeEpoch(table: SyncedTable, ids: string[], gcEpoch: string) {
  getDatabase()
    .prepare(`
      delete from ${table} where ${IS_SYNCED_SQL} and id in (select value from json_each(@ids))
        and updated_at < @gcEpoch and not (${isReferencedSql(table)})`)
    .run({ ids: JSON.stringify(ids), gcEpoch })
}

/** Skips rows that aren't synced. Returns the ids of the rows that were marked. */
function markSyncedRowsAsDirty(table: SyncedTable, ids: string[]): string[] {
  return getDatabase()
    .prepare<[object], string>(`
      update ${table} set sync_status = 'dirty', updated_at = @now
      where ${IS_SYNCED_SQL} and id in (select value from json_each(@ids)) returning id`)
    .pluck()
    .all({ ids: JSON.stringify(ids), now: nextWriteTime() })
}

/**
 * Deletes the merge bases of days that the backend has lost. The merge base of a day is the last text that this device
 * and the backend had in common; a trigger stored it when the day became dirty. If it were kept, the next merge would
 * wrongly conclude that another device had deleted all text of the day.
 */
function deleteMergeBases(entryIds: string[]) {
  getDatabase()
    .prepare('delete from unsynced_days where entry_id in (select value from json_each(?))')
    .run(JSON.stringify(entryIds))
}

/**
 * Handles a row that can't be pushed, because the backend doesn't have its parent (the row that it refers to):
 * - If the parent is deleted on this device, the row can't be reached any more, so it is deleted, too.
 * - Otherwise the backend has lost the parent. The parent becomes dirty, so that it is pushed again.
 *
 * Returns false if the row refers to no other row on this device.
 */
export function deleteOrphanOrMarkParentAsDirty(table: SyncedTable, id: string): boolean {
  const parents = getForeignKeysOf(requireSyncTable(table)).flatMap((foreignKey) => findParent(foreignKey, id) ?? [])
  getDatabase().transaction(() => {
    for (const parent of parents) {
      if (parent.deleted_at) {
        tombstone(table, [id], nextWriteTime())
        break
      }
      markLostRowsAsDirty(parent.table, [parent.id])
    }
  })()
  notifyChangeLogsWritten()
  const hasParent = parents.length > 0
  return hasParent
}

function findParent({ table, column, parent }: ForeignKey, id: string) {
  const row = getDatabase()
    .prepare<[string], IdAndDeletion>(
      `select id, deleted_at from ${parent} where id = (select ${column} from ${table} where id = ?)`,
    )
    .get(id)
  return row && { table: parent, ...row }
}
