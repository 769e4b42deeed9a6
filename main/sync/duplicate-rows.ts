/**
 * Two devices can each create a row for the same thing, such as the entry of a day, the settings or a pin. The device
 * that syncs later then gives its own row the id of the backend's row. It doesn't change the id on the backend: other
 * devices may already have that row, and could no longer push their changes to it.
 */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { NATURAL_KEYS } from '#shared/sync-tables.ts'
import { getDatabase } from '../db/connection.ts'
import { notifyChangeLogsWritten } from '../db-ops/change-notices.ts'
import { nextWriteTime } from '../db-ops/records.ts'
import { getForeignKeysTo } from './foreign-keys.ts'
import { requireSyncTable, rowExists } from './sync-store.ts'

/** Returns the id of a local row that stands for the same thing as the given row, but has another id. */
export function findDuplicateId(table: SyncedTable, row: Record<string, unknown> & { id: string }): string | null {
  const key = NATURAL_KEYS[table]
  if (!key) return null
  if (row.deleted_at && !key.includesDeletedRows) return null

  const conditions = ['id <> @id', ...key.columns.map((column) => `${column} is @${column}`)]
  if (!key.includesDeletedRows) conditions.push('deleted_at is null')
  const values: Record<string, unknown> = { id: row.id }
  for (const column of key.columns) values[column] = row[column] ?? null
  const duplicateId = getDatabase()
    .prepare<[object], string>(`select id from ${table} where ${conditions.join(' and ')}`)
    .pluck()
    .get(values)
  return duplicateId ?? null
}

/** Changes the id of a row, and every reference to it. Call this inside a transaction. */
export function changeRowId(table: SyncedTable, oldId: string, newId: string): void {
  // Let SQLite check the references only at the end of the transaction. Until then, some of them still have the old id.
  getDatabase().pragma('defer_foreign_keys = on')
  getDatabase().prepare(`update ${table} set id = ? where id = ?`).run(newId, oldId)
  if (table === 'entries') logNewEntryId(oldId, newId)
  updateReferences(table, oldId, newId)
}

/** Replaces an id in all rows that refer to it. Synced rows become dirty, so that the backend gets the new id, too. */
function updateReferences(table: SyncedTable, oldId: string, newId: string) {
  const now = nextWriteTime()
  for (const { table: child, column, cascadesIdChange, isSynced } of getForeignKeysTo(table)) {
    if (cascadesIdChange) continue // SQLite has already updated this column
    const markAsDirty = isSynced ? `, sync_status = 'dirty', updated_at = @now` : ''
    getDatabase()
      .prepare(`update ${child} set ${column} = @to${markAsDirty} where ${column} = @from`)
      .run({ from: oldId, to: newId, now })
  }
}

/**
 * Tells the windows that the entry of a day has another id now. No trigger writes this change into `change_logs`, so
 * this function does.
 */
function logNewEntryId(oldId: string, newId: string) {
  getDatabase()
    .prepare(`
      insert into change_logs (table_name, entity_id, entry_id, entry_date, action)
      select 'entries', id, id, entry_date, 'status_change' from entries where id = @newId
      union all select 'entries', @oldId, @oldId, entry_date, 'delete' from entries where id = @newId`)
    .run({ oldId, newId })
}

/**
 * Call this if the backend already has a row for the same thing, but with another id (`remoteId`). The local row gets
 * this id and becomes dirty, so that it is pushed again. Nothing happens if this device still has a deleted row with
 * this id, because the deletion must reach the backend first.
 */
export function adoptRemoteId(table: SyncedTable, id: string, remoteId: string): void {
  getDatabase().transaction(() => {
    if (rowExists(requireSyncTable(table), remoteId)) return
    changeRowId(table, id, remoteId)
    getDatabase().prepare(`update ${table} set sync_status = 'dirty' where id = ?`).run(remoteId)
  })()
  notifyChangeLogsWritten()
}
