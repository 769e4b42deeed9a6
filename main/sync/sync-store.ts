import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import { getDatabase } from '../db/connection.ts'
import type { Connection } from '../db/open-encrypted-database.ts'
import { columnExists, tableExists } from '../db/schema.ts'

type UnsyncedCounts = Record<SyncedTable, number>

/** Thrown when a table can't be checked for unsynced changes. The journal must not be deleted then. */
export class UnsyncedStateUnreadableError extends Error {
  override name = 'UnsyncedStateUnreadableError'

  constructor(
    readonly tableName: SyncedTable,
    cause?: unknown,
  ) {
    super(`Cannot verify unsynced state for local table "${tableName}"`, { cause })
  }
}

/** Throws unless this is a synced table. Call it before the name becomes part of an SQL statement. */
export function requireSyncTable(table: SyncedTable): SyncedTable {
  if (!SYNCED_TABLES.includes(table)) throw new Error(`Unknown sync table: ${table}`)
  return table
}

/** Counts the rows with changes that the backend hasn't confirmed. */
export function countUnsyncedByTable(): UnsyncedCounts {
  return countEach((table) => countUnsynced(getDatabase(), table))
}

/** Does the same for a journal whose migrations may have failed half-way, so that tables can be missing. */
export function countUnsyncedByTableRaw(connection: Connection = getDatabase()): UnsyncedCounts {
  return countEach((table) => {
    try {
      if (!tableExists(connection, table)) return 0
      if (columnExists(connection, table, 'sync_status')) return countUnsynced(connection, table)
    } catch (error) {
      throw new UnsyncedStateUnreadableError(table, error)
    }
    throw new UnsyncedStateUnreadableError(table)
  })
}

function countEach(count: (table: SyncedTable) => number): UnsyncedCounts {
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
 * This only covers what `work` does before it returns. Asynchronous work has to call this again for each later step,
 * since the user may save in between, and has to be able to rely on the disk.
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
