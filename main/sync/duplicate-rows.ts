/**
 * Two devices can each create a row for the same thing, such as a day, the settings or a pin. The local row then takes
 * the id of the row on the backend. The reverse would break the devices that already have the backend's row: they would
 * keep failing to push it under its old id.
 */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { OTHER_KEYS } from '#shared/sync-tables.ts'
import { getDatabase } from '../db/connection.ts'
import { notifyChangeLogsWritten } from '../db-ops/change-notices.ts'
import { nextWriteTime } from '../db-ops/records.ts'
import { getForeignKeysTo } from './foreign-keys.ts'
import { requireSyncTable } from './sync-store.ts'

/** Returns the id of a local row that stands for the same thing as the given row, but has another id. */
export function findDuplicateId(table: SyncedTable, row: Record<string, unknown> & { id: string }): string | null {
  const key = OTHER_KEYS[table]
  if (!key || (!key.alsoDeleted && row.deleted_at)) return null
  const conditions = ['id <> @id', ...key.columns.map((column) => `${column} is @${column}`)]
  if (!key.alsoDeleted) conditions.push('deleted_at is null')
  const values = Object.fromEntries(['id', ...key.columns].map((column) => [column, row[column] ?? null]))
  const id = getDatabase()
    .prepare<[object], string>(`select id from ${table} where ${conditions.join(' and ')}`)
    .pluck()
    .get(values)
  return id ?? null
}

/**
 * Changes the id of a row, and every reference to it. Synced rows with such a reference become dirty, so that the
 * backend gets the new one. Call this inside a transaction.
 */
export function changeRowId(table: SyncedTable, from: string, to: string): void {
  getDatabase().pragma('defer_foreign_keys = on') // until the end of the transaction
  getDatabase().prepare(`update ${table} set id = ? where id = ?`).run(to, from)
  if (table === 'entries') logNewEntryId(from, to)
  const now = nextWriteTime()
  for (const { table: child, column, cascadesIdChange, isSynced } of getForeignKeysTo(table)) {
    if (cascadesIdChange) continue
    const markAsDirty = isSynced ? `, sync_status = 'dirty', updated_at = @now` : ''
    getDatabase()
      .prepare(`update ${child} set ${column} = @to${markAsDirty} where ${column} = @from`)
      .run({ from, to, now })
  }
}

/** Tells the windows that a day has another id now. The change feed has no trigger for that. */
function logNewEntryId(from: string, to: string) {
  getDatabase()
    .prepare(`
      insert into change_logs (table_name, entity_id, entry_id, entry_date, action)
      select 'entries', id, id, entry_date, 'status_change' from entries where id = @to
      union all select 'entries', @from, @from, entry_date, 'delete' from entries where id = @to`)
    .run({ from, to })
}

/**
 * Gives a local row the id under which the backend already has the same thing. Does nothing while this device still has
 * a deleted row with that id, since the deletion has to reach the backend first.
 */
export function adoptRemoteId(table: SyncedTable, id: string, remoteId: string): void {
  getDatabase().transaction(() => {
    const selectRow = getDatabase().prepare(`select 1 from ${requireSyncTable(table)} where id = ?`)
    if (selectRow.get(remoteId)) return
    changeRowId(table, id, remoteId)
    getDatabase().prepare(`update ${table} set sync_status = 'dirty' where id = ?`).run(remoteId)
  })()
  notifyChangeLogsWritten()
}
