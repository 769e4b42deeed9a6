/**
 * Removes rows from this device for good:
 * - old tombstones that no other device needs any more;
 * - rows that have disappeared from the backend while this device was offline, for longer than the backend keeps
 *   tombstones.
 *
 * A row stays as long as another one refers to it, since SQLite would delete that one too.
 */

import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import { type LocalSyncRecord, NO_GC_EPOCH } from '#services/sync/worker-messages.ts'
import { getDatabase } from '../db/connection.ts'
import { notifyChangeLogsWritten } from '../db-ops/change-notices.ts'
import { nextWriteTime, tombstone } from '../db-ops/records.ts'
import { requireGcEpoch } from './cursors.ts'
import { getForeignKeysOf, getForeignKeysTo } from './foreign-keys.ts'
import { requireSyncTable } from './sync-store.ts'

/**
 * Tombstones to remove in one call, so that the main process can serve the window in between. When ten years are
 * analysed anew, a hundred thousand are left.
 */
const GC_BATCH_SIZE = 200

/** The plus keeps SQLite from using the index on `sync_status`: nearly all rows are synced, so that would be slow. */
const IS_SYNCED_SQL = "+sync_status = 'synced'"

/** Returns the SQL condition that is true for rows that another row refers to. */
function isReferencedSql(table: SyncedTable): string {
  const conditions = getForeignKeysTo(table).map(
    (key) => `exists (select 1 from ${key.table} where ${key.column} = ${table}.id)`,
  )
  return conditions.join(' or ') || 'false'
}

/** Removes some of the tombstones from before the epoch. Returns whether any are left. */
export function garbageCollectLocal(gcEpoch: string): boolean {
  requireGcEpoch(gcEpoch)
  let remaining = GC_BATCH_SIZE
  getDatabase().transaction(() => {
    for (const table of SYNCED_TABLES.toReversed()) {
      if (remaining === 0) return
      remaining -= getDatabase()
        .prepare(`
          delete from ${table} where id in (
            select id from ${table} where ${IS_SYNCED_SQL} and deleted_at < ? and not (${isReferencedSql(table)}) limit ?
          )`)
        .run(gcEpoch, remaining).changes
    }
  })()
  if (remaining < GC_BATCH_SIZE) notifyChangeLogsWritten()
  return remaining === 0
}

/** Returns synced rows in the order of their ids, beginning after `afterId`. */
export function listSyncedRows(
  table: SyncedTable,
  afterId: string | null,
  limit: number,
): Pick<LocalSyncRecord, 'id' | 'deleted_at'>[] {
  return getDatabase()
    .prepare<[string, number], Pick<LocalSyncRecord, 'id' | 'deleted_at'>>(`
      select id, deleted_at from ${requireSyncTable(table)} where ${IS_SYNCED_SQL} and id > ? order by id limit ?`)
    .all(afterId ?? '', limit)
}

/**
 * Handles synced rows that the backend doesn't have. Those from before the epoch were deleted on another device. They
 * are removed here too, unless another row still refers to them. All others were lost by the backend, so they become
 * dirty and are pushed again.
 */
export function resolveMissingRows(table: SyncedTable, ids: string[], gcEpoch: string): void {
  const missing = `${IS_SYNCED_SQL} and id in (select value from json_each(@ids))`
  const values = { ids: JSON.stringify(ids), gcEpoch: requireGcEpoch(gcEpoch) }
  getDatabase().transaction(() => {
    getDatabase()
      .prepare(`
        delete from ${requireSyncTable(table)} where ${missing} and updated_at < @gcEpoch and not (${isReferencedSql(table)})`)
      .run(values)
    const now = nextWriteTime()
    const lostIds = getDatabase()
      .prepare<[object], string>(
        `update ${table} set sync_status = 'dirty', updated_at = @now where ${missing} returning id`,
      )
      .pluck()
      .all({ ...values, now })
    // A trigger has just noted the texts of these days as what the backend has. That is no longer true: when such a day
    // is joined with a version of another device, its words would look as if that device had deleted them.
    if (table === 'entries') {
      getDatabase()
        .prepare('delete from unsynced_days where entry_id in (select value from json_each(?))')
        .run(JSON.stringify(lostIds))
    }
  })()
  notifyChangeLogsWritten()
}

/**
 * Handles a row that can't be pushed because the backend lacks its parent, the row that it refers to. If the parent was
 * deleted so long ago that the backend has forgotten it, nobody can reach the row any more, and it is deleted too.
 * Otherwise the parent is pushed again. Returns false if the row has no parent in the journal.
 */
export function resolveMissingParent(table: SyncedTable, id: string): boolean {
  let hasParent = false
  getDatabase().transaction(() => {
    for (const { column, parent } of getForeignKeysOf(requireSyncTable(table))) {
      const found = getDatabase()
        .prepare<[string], Pick<LocalSyncRecord, 'id' | 'deleted_at'>>(
          `select id, deleted_at from ${parent} where id = (select ${column} from ${table} where id = ?)`,
        )
        .get(id)
      hasParent ||= found !== undefined
      if (found?.deleted_at) return tombstone(table, [id], nextWriteTime())
      if (found) resolveMissingRows(parent, [found.id], NO_GC_EPOCH)
    }
  })()
  notifyChangeLogsWritten()
  return hasParent
}
