/*
 * Looks up names in SQLite's own catalog, where views count as tables.
 */
import type { Connection } from './open-encrypted-database.ts'

export function tableExists(connection: Connection, table: string): boolean {
  const found = connection
    .prepare("select 1 from sqlite_schema where type in ('table', 'view') and name = ?")
    .get(table)
  return found !== undefined
}

/**
 * A missing table yields no rows here, so the result is false and not an error.
 */
export function columnExists(connection: Connection, table: string, column: string): boolean {
  return connection.prepare('select 1 from pragma_table_info(?) where name = ?').get(table, column) !== undefined
}
