/**
 * How the rows of the journal are written. An operation asks once for `nextWriteTime`, does all its writing in one
 * transaction at that time, and calls `notifyLocalWrite` when the transaction stands. A step of a larger deletion is
 * handed the time, runs inside the caller's transaction and notifies nobody.
 *
 * Lists of ids go into a statement as one JSON text, `in (select value from json_each(?))`: SQLite takes at most 32,766
 * single values, and a journal outgrows that.
 */

import { randomUUID } from 'node:crypto'
import { toStored } from '#db/records/stored.ts'
import { SYNC_STATUS } from '#db/records/sync-columns.ts'
import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import type { Tables } from '#db/records/tables.ts'
import { createEvent } from '#services/in-process-event.ts'
import type { SynthesisPeriod } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'
import { notifyChangeLogsWritten } from './change-notices.ts'
import { isSameVersion } from './row-versions.ts'
import { notifySynthesisWorkAvailable } from './staleness.ts'

/** Asked this way, each part only looks at the end of an index. A plain maximum reads every row. */
const LATEST_CHANGE = `select max(latest) from (${SYNCED_TABLES.flatMap((table) =>
  Object.values(SYNC_STATUS).map(
    (status) => `select max(updated_at) as latest from ${table} where sync_status = '${status}'`,
  ),
).join(' union all ')})`

/** A later date can neither be written nor compared as a text. */
const END_OF_TIME = Date.UTC(10_000, 0)

/** The first millisecond after a stored time, which may be the backend's. One that no clock could show counts as none. */
export function millisecondAfter(time: string | null | undefined): number {
  const after = time ? Date.parse(time) + 1 : 0
  return after < END_OF_TIME ? after : 0
}

/**
 * The time of a write: now, but always later than anything in the journal, and than `seen` if the caller knows of a change
 * elsewhere. Rows carry the backend's time once they are pushed, and where this device's clock is behind, the user's next
 * words would otherwise count as older than the last.
 */
export function nextWriteTime(seen?: string): string {
  const latest = getDatabase().prepare<[], string | null>(LATEST_CHANGE).pluck().get()
  return new Date(Math.max(Date.now(), millisecondAfter(latest), millisecondAfter(seen))).toISOString()
}

/** Whether a row is still as it was when it carried this `updated_at`. Nobody compares the two times themselves. */
export function isUnchangedSince(table: SyncedTable, id: string, updatedAt: string): boolean {
  const present = getDatabase()
    .prepare<[string], string>(`select updated_at from ${table} where id = ?`)
    .pluck()
    .get(id)
  return present !== undefined && isSameVersion(id, updatedAt, present)
}

type Columns<Table extends SyncedTable> = Partial<Omit<Tables[Table], 'updated_at' | 'sync_status'>>

/** Adds a row, with a new id unless it brings one, and answers the id. What is left out takes its default. */
export function insertRow<Table extends SyncedTable>(table: Table, row: Columns<Table>, now: string): string {
  const stored = asWritten({ id: randomUUID(), ...row }, now)
  insertStoredRow(table, stored)
  return String(stored.id)
}

/** Adds a stored row of any table with exactly the columns that it brings. */
export function insertStoredRow(table: string, row: object): void {
  const columns = Object.keys(row)
  const values = columns.map((column) => `@${column}`)
  getDatabase().prepare(`insert into ${table} (${columns}) values (${values})`).run(row)
}

/** Changes a row, live or deleted. What is left out stays as it is. */
export function updateRow<Table extends SyncedTable>(table: Table, id: string, change: Columns<Table>, now: string) {
  const stored = asWritten(change, now)
  const assignments = Object.keys(stored).map((column) => `${column} = @${column}`)
  getDatabase()
    .prepare(`update ${table} set ${assignments.join(', ')} where id = @which`)
    .run({ ...stored, which: id })
}

function asWritten(row: object, now: string): Record<string, unknown> {
  const given = Object.fromEntries(Object.entries(row).filter(([, value]) => value !== undefined))
  return toStored({ ...given, updated_at: now, sync_status: SYNC_STATUS.DIRTY })
}

/** Deletes the live rows among these. One that was deleted before keeps its time. Answers how many it were. */
export function tombstone(table: SyncedTable, ids: string[], now: string): number {
  return tombstoneRowsBy(table, 'id', ids, now)
}

/** The same for all rows with one of these values in a column, such as the quotes of some moments. */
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

/** For sync, which has to push what was written here. It hears in a few words what was done, for the log. */
export const onLocalWrite = localWrite.on

/** After the commit of a write that no window shows, such as a moment's vector. */
export const notifyHiddenWrite = localWrite.emit

/**
 * After the commit of a local write: sync, the windows and the derived work hear of it, and the chapter writer of the
 * months that `markSynthesesStaleForEntryDatesInTransaction` answered. The write stands whatever happens here, so its
 * caller never sees a failure.
 */
export function notifyLocalWrite(write: string, staleMonths: SynthesisPeriod[] = []): void {
  localWrite.emit(write)
  notifyChangeLogsWritten()
  if (staleMonths.length > 0) notifySynthesisWorkAvailable(staleMonths)
}
