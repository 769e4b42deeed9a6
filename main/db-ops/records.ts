/**
 * Writes the rows of the journal. Each operation follows the same steps:
 *
 * - It calls `nextWriteTime` once, and writes all rows with this time in one transaction.
 * - After the commit, it calls `notifyLocalWrite`.
 *
 * A function that is a part of a larger deletion gets the time as a parameter. It runs inside the caller's transaction,
 * and leaves the notification to the caller.
 *
 * Pass a list of ids to a statement as one JSON text: `in (select value from json_each(?))`. SQLite accepts at most
 * 32,766 separate values, and a journal can have more rows.
 */

import { randomUUID } from 'node:crypto'
import { toStoredRow } from '#db/records/stored.ts'
import { SYNC_STATUS } from '#db/records/sync-columns.ts'
import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import type { Tables } from '#db/records/tables.ts'
import { createEvent } from '#services/in-process-event.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { notifyChangeLogsWritten } from './change-notices.ts'
import { notifySynthesisWorkAvailable } from './chapter-staleness.ts'
import { isSameVersion } from './row-versions.ts'

/**
 * SQL for the latest change in all synced tables. Asking for each `sync_status` separately lets SQLite read only the
 * end of an index. A single `max(updated_at)` would read every row.
 */
const SELECT_LATEST_CHANGE = `select max(latest) from (${SYNCED_TABLES.flatMap((table) =>
  Object.values(SYNC_STATUS).map(
    (status) => `select max(updated_at) as latest from ${table} where sync_status = '${status}'`,
  ),
).join(' union all ')})`

/** From the year 10,000 on, dates have more digits and can't be stored or compared as text. */
const YEAR_10000 = Date.UTC(10_000, 0)

/**
 * Returns the first millisecond after a stored time. Returns 0 if there is no time, or if it is invalid or too far in
 * the future.
 */
export function millisecondAfter(time: string | null | undefined): number {
  const milliseconds = time ? Date.parse(time) + 1 : 0
  const isValid = milliseconds < YEAR_10000 // false for NaN, too
  return isValid ? milliseconds : 0
}

/**
 * Returns the time for a write: now, but always later than every change in the journal. `knownChange` is the time of a
 * change on another device, and the result is later than that, too.
 *
 * After a push, rows have the backend's time. If this device's clock is behind, the user's next change would otherwise
 * count as older than the last one.
 */
export function nextWriteTime(knownChange?: string): string {
  const latestChange = getDatabase().prepare<[], string | null>(SELECT_LATEST_CHANGE).pluck().get()
  const time = Math.max(Date.now(), millisecondAfter(latestChange), millisecondAfter(knownChange))
  return new Date(time).toISOString()
}

/**
 * Returns whether a row is unchanged since its `updated_at` was the given time. Don't compare the times directly: a
 * push changes `updated_at` without changing anything else.
 */
export function isUnchangedSince(table: SyncedTable, id: string, updatedAt: string): boolean {
  const currentUpdatedAt = getDatabase()
    .prepare<[string], string>(`select updated_at from ${table} where id = ?`)
    .pluck()
    .get(id)
  return currentUpdatedAt !== undefined && isSameVersion(id, updatedAt, currentUpdatedAt)
}

type Columns<Table extends SyncedTable> = Partial<Omit<Tables[Table], 'updated_at' | 'sync_status'>>

/** Adds a row and returns its id. Creates an id if the row has none. Missing columns get their default values. */
export function insertRow<Table extends SyncedTable>(table: Table, row: Columns<Table>, now: string): string {
  const storedRow = toDirtyRow({ id: randomUUID(), ...row }, now)
  insertStoredRow(table, storedRow)
  return String(storedRow.id)
}

/**
 * Adds a row to any table. Unlike `insertRow`, it stores the values as they are, and adds no id, time or sync status.
 */
export function insertStoredRow(table: string, row: object): void {
  const columns = Object.keys(row)
  const values = columns.map((column) => `@${column}`)
  getDatabase().prepare(`insert into ${table} (${columns}) values (${values})`).run(row)
}

/** Changes the given columns of a row, even if it is soft-deleted. */
export function updateRow<Table extends SyncedTable>(table: Table, id: string, change: Columns<Table>, now: string) {
  const storedRow = toDirtyRow(change, now)
  const assignments = Object.keys(storedRow).map((column) => `${column} = @${column}`)
  getDatabase()
    .prepare(`update ${table} set ${assignments.join(', ')} where id = @which`)
    .run({ ...storedRow, which: id })
}

function toDirtyRow(row: object, now: string): Record<string, unknown> {
  const definedColumns = Object.fromEntries(Object.entries(row).filter(([, value]) => value !== undefined))
  return toStoredRow({ ...definedColumns, updated_at: now, sync_status: SYNC_STATUS.DIRTY })
}

/**
 * Soft-deletes the rows with these ids, and returns the number of deleted rows. Rows that were already deleted keep
 * their earlier `deleted_at`.
 */
export function tombstone(table: SyncedTable, ids: string[], now: string): number {
  return tombstoneRowsBy(table, 'id', ids, now)
}

/** Soft-deletes all rows that have one of these values in a column, for example the quotes of some moments. */
export function tombstoneRowsBy<Table extends SyncedTable>(
  table: Table,
  column: keyof Tables[Table] & string,
  values: string[],
  now: string,
): number {
  if (values.length === 0) return 0
  return getDatabase()
    .prepare(`
      update ${table} set deleted_at = @now, updated_at = @now, sync_status = 'dirty'
      where deleted_at is null and ${column} in (select value from json_each(@values))`)
    .run({ now, values: JSON.stringify(values) }).changes
}

const localWrite = createEvent<string>('local-write')

/**
 * Adds a listener that is called after each write on this device. Sync uses this to push the changes. The listener gets
 * a short description of the write, for the log.
 */
export const onLocalWrite = localWrite.on

/** Tells sync that data has changed that no window shows, such as a moment's vector. Call this after the commit. */
export const notifySyncOfWrite = localWrite.emit

/**
 * Notifies sync, the windows and background work of a write. Call this after the commit. Pass the months that
 * `markSynthesesStaleForEntryDatesInTransaction` returns as `staleMonths`, so that their chapters are written again.
 * This function never throws, because the write is already stored.
 */
export function notifyLocalWrite(write: string, staleMonths: SynthesisPeriod[] = []): void {
  localWrite.emit(write)
  notifyChangeLogsWritten()
  if (staleMonths.length > 0) notifySynthesisWorkAvailable(staleMonths)
}
