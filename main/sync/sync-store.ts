import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import { getDatabase } from '../db/connection.ts'
import type { Connection } from '../db/open-encrypted-database.ts'
import { columnExists, tableExists } from '../db/schema.ts'

type UnsyncedCounts = Record<SyncedTable, number>

/**
 * Thrown when a table can't be checked for unsynced changes. The journal must not be deleted then, or changes could be
 * lost.
 */
export class UnsyncedStateUnreadableError extends Error {
  override name = 'UnsyncedStateUnreadableError'

  constructor(
    readonly tableName: SyncedTable,
    cause?: unknown,
  ) {
    super(`Cannot verify unsynced state for local table "${tableName}"`, { cause })
  }
}

/** Throws if the table isn't a synced one. Call this before using a name from another process in an SQL statement. */
export function requireSyncTable(table: SyncedTable): SyncedTable {
  if (!SYNCED_TABLES.includes(table)) throw new Error(`Unknown sync table: ${table}`)
  return table
}

export function rowExists(table: SyncedTable, id: string): boolean {
  return getDatabase().prepare(`select 1 from ${table} where id = ?`).get(id) !== undefined
}

/** Returns for each table how many rows have changes that the backend hasn't confirmed. */
export function countUnsyncedByTable(): UnsyncedCounts {
  return countForEachTable((table) => countUnsynced(getDatabase(), table))
}

/**
 * Does the same as `countUnsyncedByTable` for a journal whose migrations may have failed. A table that doesn't exist
 * yet has no unsynced rows. Throws if a table can't be read.
 */
export function countUnsyncedByTableRaw(connection: Connection = getDatabase()): UnsyncedCounts {
  return countForEachTable((table) => {
    try {
      if (!tableExists(connection, table)) return 0
      if (!columnExists(connection, table, 'sync_status')) throw new UnsyncedStateUnreadableError(table)
      return countUnsynced(connection, table)
    } catch (error) {
      throw error instanceof UnsyncedStateUnreadableError ? error : new UnsyncedStateUnreadableError(table, error)
    }
  })
}

function countForEachTable(count: (table: SyncedTable) => number): UnsyncedCounts {
  return Object.fromEntries(SYNCED_TABLES.map((table) => [table, count(table)])) as UnsyncedCounts
}

function countUnsynced(connection: Connection, table: SyncedTable): number {
  const unsynced = `select count(*) from ${table} where sync_status in ('dirty', 'syncing')`
  return Number(connection.prepare(unsynced).pluck().get())
}

/**
 * Runs `work` without waiting until its writes are on the disk, so that the window stays responsive. If a power cut
 * loses them, the next sync cycle repeats them. SQLite keeps the order of all writes, so the user's next save also
 * brings these to the disk.
 *
 * This only applies until `work` returns. Asynchronous work has to call this function again after each `await`: the
 * user may save something in between, and that save has to wait for the disk.
 */
export function withoutWaitingForDisk<Result>(work: () => Result): Result {
  const connection = getDatabase()
  connection.pragma('synchronous = normal')
  try {
    return work()
  } finally {
    if (connection.open) connection.pragma('synchronous = full')
  }
}
