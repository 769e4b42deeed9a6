import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import { db } from '../db/connection.ts'
import type { Connection } from '../db/open-encrypted-database.ts'
import { columnExists, tableExists } from '../db/schema.ts'

type UnsyncedCounts = Record<SyncedTable, number>

/** Whether a table holds changes that the backend lacks can't be told, so nothing may be deleted. */
export class UnsyncedStateUnreadableError extends Error {
  override name = 'UnsyncedStateUnreadableError'

  constructor(
    readonly tableName: SyncedTable,
    cause?: unknown,
  ) {
    super(`Cannot verify unsynced state for local table "${tableName}"`, { cause })
  }
}

/** The table's name becomes a part of statements. */
export function requireSyncTable(table: SyncedTable): SyncedTable {
  if (!SYNCED_TABLES.includes(table)) throw new Error(`Unknown sync table: ${table}`)
  return table
}

/** Rows that hold changes the backend has not confirmed. */
export function countUnsyncedByTable(): UnsyncedCounts {
  return countEach((table) => countUnsynced(db(), table))
}

/** The same for a file whose migrations may have stopped half-way, where tables can be missing. */
export function countUnsyncedByTableRaw(connection: Connection = db()): UnsyncedCounts {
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
 * After a power cut the next cycle does its last steps again, so the window need not wait until the disk has each of them.
 * SQLite keeps their order, and the user's next save takes them all along. Only for work that is done when it returns: what
 * follows in later turns asks anew, since the user may save in between.
 */
export function withoutWaitingForDisk<Result>(work: () => Result): Result {
  const connection = db()
  connection.pragma('synchronous = normal')
  try {
    return work()
  } finally {
    if (connection.open) connection.pragma('synchronous = full')
  }
}
