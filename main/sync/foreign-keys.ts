/** The foreign keys of the journal's tables, read from its schema. */

import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import type { LocalSyncRecord, MissingRow } from '#services/sync/worker-messages.ts'
import { getDatabase } from '../db/connection.ts'
import { rowExists } from './sync-store.ts'

export interface ForeignKey {
  /** The table that has the column with the foreign key. */
  table: string
  column: string
  /** The table whose ids the column contains. */
  parent: SyncedTable
  /** Whether SQLite itself updates the column when the parent gets another id (`on update cascade`). */
  cascadesIdChange: boolean
  isSynced: boolean
}

let foreignKeys: ForeignKey[] | null = null

/** Reads the schema only once, because every journal that the program opens has the same one. */
function getForeignKeys(): ForeignKey[] {
  foreignKeys ??= getDatabase()
    .prepare<[], { table: string; column: string; parent: SyncedTable; on_update: string }>(`
      select tables.name as "table", keys."from" as "column", keys."table" as parent, on_update
      from sqlite_schema as tables, pragma_foreign_key_list(tables.name) as keys where tables.type = 'table'`)
    .all()
    .map(({ on_update, ...key }) => ({
      ...key,
      cascadesIdChange: on_update === 'CASCADE',
      isSynced: (SYNCED_TABLES as readonly string[]).includes(key.table),
    }))
  return foreignKeys
}

export const getForeignKeysOf = (table: SyncedTable) => getForeignKeys().filter((key) => key.table === table)
export const getForeignKeysTo = (parent: SyncedTable) => getForeignKeys().filter((key) => key.parent === parent)

/** Returns the rows that a pulled row refers to, but that this device doesn't have yet. */
export function findMissingParents(table: SyncedTable, row: LocalSyncRecord): MissingRow[] {
  const missingParents: MissingRow[] = []
  for (const { column, parent } of getForeignKeysOf(table)) {
    const parentId = row[column]
    if (!parentId || rowExists(parent, String(parentId))) continue
    missingParents.push({ table: parent, id: String(parentId) })
  }
  return missingParents
}
