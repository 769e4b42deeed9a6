/** Which columns name rows of other tables, as the file's own foreign keys tell. */

import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import type { LocalSyncRecord, MissingRow } from '#services/sync/worker-messages.ts'
import { db } from '../db/connection.ts'

export interface Reference {
  /** The table that refers, and its column. */
  table: string
  column: string
  /** What it refers to, by id. */
  parent: SyncedTable
  /** The reference follows a row that gets another id. */
  follows: boolean
  isSynced: boolean
}

let references: Reference[] | null = null

/** The schema is the same in every file that this program opens. */
function getReferences(): Reference[] {
  references ??= db()
    .prepare<[], { table: string; column: string; parent: SyncedTable; on_update: string }>(`
      select tables.name as "table", keys."from" as "column", keys."table" as parent, on_update
      from sqlite_schema as tables, pragma_foreign_key_list(tables.name) as keys where tables.type = 'table'`)
    .all()
    .map(({ on_update, ...reference }) => ({
      ...reference,
      follows: on_update === 'CASCADE',
      isSynced: (SYNCED_TABLES as readonly string[]).includes(reference.table),
    }))
  return references
}

export const getReferencesFrom = (table: SyncedTable) => getReferences().filter((other) => other.table === table)
export const getReferencesTo = (parent: SyncedTable) => getReferences().filter((other) => other.parent === parent)

/** What a pulled row names and is not here yet. */
export function findMissingParents(table: SyncedTable, row: LocalSyncRecord): MissingRow[] {
  return getReferencesFrom(table).flatMap(({ column, parent }) => {
    const id = row[column]
    const isThere = !id || db().prepare(`select 1 from ${parent} where id = ?`).get(id)
    return isThere ? [] : [{ table: parent, id: String(id) }]
  })
}
