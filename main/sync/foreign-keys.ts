/** The foreign keys of the journal's tables, read from its schema. */

import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import type { LocalSyncRecord, MissingRow } from '#services/sync/worker-messages.ts'
import { getDatabase } from '../db/connection.ts'

export interface ForeignKey {
  /** The table with the foreign key, and its column. */
  table: string
  column: string
  /** The table whose ids the column holds. */
  parent: SyncedTable
  /** Whether SQLite itself updates the column when the parent gets another id (`on update cascade`). */
  cascadesIdChange: boolean
  isSynced: boolean
}

let foreignKeys: ForeignKey[] | null = null

/** Read only once, since every journal that the program opens has the same schema. */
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

export const getForeignKeysOf = (table: SyncedTable) => getForeignKeys().filter((other) => other.table === table)
export const getForeignKeysTo = (parent: SyncedTable) => getForeignKeys().filter((other) => other.parent === parent)

/** Returns the rows that a pulled row refers to and that this journal doesn't have. */
export function findMissingParents(table: SyncedTable, row: LocalSyncRecord): MissingRow[] {
  return getForeignKeysOf(table).flatMap(({ column, parent }) => {
    const id = row[column]
    const isPresent = !id || getDatabase().prepare(`select 1 from ${parent} where id = ?`).get(id)
    return isPresent ? [] : [{ table: parent, id: String(id) }]
  })
}
