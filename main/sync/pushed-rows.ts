/**
 * Updates the `sync_status` of rows while they are pushed: dirty → syncing → synced. If the user changes a row during
 * its push, the row becomes dirty again. When the backend confirms the pushed version, such a row stays dirty.
 */

import { createHash, randomUUID } from 'node:crypto'
import { fromStoredRow } from '#db/records/stored.ts'
import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import { type LocalSyncRecord, type SyncAcknowledgement, UNREADABLE_TEXT } from '#services/sync/worker-messages.ts'
import { getDatabase } from '../db/connection.ts'
import { keepMessageOrder } from '../db-ops/chat-messages.ts'
import { millisecondAfter } from '../db-ops/records.ts'
import { recordTimestampChange } from '../db-ops/row-versions.ts'
import { requireSyncTable } from './sync-store.ts'

/**
 * Ids of the rows that are being pushed. If the user changes such a row, it isn't pushed again before the backend has
 * responded. Otherwise the response to the first push would confirm the second version, too.
 */
const idsBeingPushed = new Set<string>()

/**
 * The versions of rows that this device has pushed, but that the backend hasn't confirmed, by row id. If only the
 * confirmation was lost, the next pull returns such a version. The program must then recognise its own version.
 * Otherwise, it could take it for a later change by another device, and overwrite what the user has written since the
 * push.
 *
 * For days, the table `unsynced_days` contains the pushed text instead.
 */
const unconfirmedVersions = new Map<string, { values: Record<string, unknown>; isHashed: boolean }>()

/** Random, so that nobody can find the hash of a name in a prepared list. */
const HASH_SALT = randomUUID()

/**
 * Replaces the values of the unconfirmed versions by hashes. Call this when the journal is locked: the values are in
 * memory without encryption. A hash can't be read, but the program still recognises its own version by it.
 */
export function hashUnconfirmedVersions(): void {
  for (const [id, { values, isHashed }] of unconfirmedVersions) {
    if (!isHashed) unconfirmedVersions.set(id, { values: hashValues(values), isHashed: true })
  }
}

function hashValues(row: Record<string, unknown>): Record<string, unknown> {
  const hashes = Object.entries(row).map(([column, value]) => {
    const hash = createHash('sha256').update(`${HASH_SALT}${JSON.stringify(value)}`)
    return [column, hash.digest('base64')]
  })
  return Object.fromEntries(hashes)
}

/** Returns whether a pulled row is a version that this device has pushed without getting a confirmation. */
export function isOwnUnconfirmedPush(pulled: LocalSyncRecord): boolean {
  const pushed = unconfirmedVersions.get(pulled.id)
  if (!pushed) return false
  return hasSameValues(pushed.isHashed ? hashValues(pulled) : pulled, pushed.values)
}

/** Ignores `updated_at`, because the backend sets it when it stores a row. */
export function hasSameValues(
  { updated_at: _, ...pulled }: Record<string, unknown>,
  row: Record<string, unknown>,
): boolean {
  return Object.entries(pulled).every(([column, value]) => JSON.stringify(value) === JSON.stringify(row[column]))
}

/** Marks rows as dirty again if an interrupted cycle has left them as "syncing". */
export function resetSyncingToDirty(): void {
  idsBeingPushed.clear()
  for (const table of SYNCED_TABLES) {
    getDatabase().prepare(`update ${table} set sync_status = 'dirty' where sync_status = 'syncing'`).run()
  }
}

export function claimDirtyRowsForPush(table: SyncedTable, limit: number): LocalSyncRecord[] {
  requireSyncTable(table)
  return getDatabase().transaction(() => {
    const dirtyRows = selectDirtyRows(table, limit)
    const ids = dirtyRows.map(({ id }) => id)
    markAsBeingPushed(table, ids)
    const unreadableFields = getUnreadableFields(table, ids)
    const rows = dirtyRows.map((row) => omitUnreadableFields(fromStoredRow(row), unreadableFields.get(row.id) ?? []))
    if (table === 'entries') rememberPushedTexts(ids)
    else rememberPushedVersions(rows)
    return rows
  })()
}

/**
 * Returns the oldest changes first, so that the backend gives the rows new times in the same order. Only images are
 * sorted by their day, the newest first.
 */
function selectDirtyRows(table: SyncedTable, limit: number): LocalSyncRecord[] {
  const order =
    table === 'entry_attachments'
      ? '(select entry_date from entries where entries.id = entry_id) desc, updated_at'
      : 'updated_at'
  return getDatabase()
    .prepare<[string, number], LocalSyncRecord>(`
      select * from ${table} where sync_status = 'dirty' and id not in (select value from json_each(?))
      order by ${order} limit ?`)
    .all(JSON.stringify([...idsBeingPushed]), limit)
}

function markAsBeingPushed(table: SyncedTable, ids: string[]) {
  for (const id of ids) idsBeingPushed.add(id)
  getDatabase()
    .prepare(`update ${table} set sync_status = 'syncing' where id in (select value from json_each(?))`)
    .run(JSON.stringify(ids))
}

/**
 * Stores the pushed texts of days until the backend confirms them. If a confirmation is lost, the next pull returns the
 * pushed text, and this device recognises it as its own.
 */
function rememberPushedTexts(entryIds: string[]) {
  const textOrEmptyListSql = "coalesce(iif(deleted_at is null, content, null), '[]')"
  getDatabase()
    .prepare(`
      insert into unsynced_days (entry_id, pushed_text)
      select id, ${textOrEmptyListSql} from entries
      where id in (select value from json_each(?))
      on conflict (entry_id) do update set pushed_text = excluded.pushed_text`)
    .run(JSON.stringify(entryIds))
}

/**
 * Remembers the pushed version of each row until the backend confirms it. If a pull returns this version, the program
 * can then recognise it as its own.
 */
function rememberPushedVersions(rows: LocalSyncRecord[]) {
  for (const row of rows) unconfirmedVersions.set(row.id, { values: row, isHashed: false })
}

/** Returns the fields that this device couldn't decrypt, by row id. */
function getUnreadableFields(table: SyncedTable, ids: string[]): Map<string, string[]> {
  const rows = getDatabase()
    .prepare<[string, string], { row_id: string; fields: string }>(`
      select row_id, json_group_array(field) as fields from unreadable_fields
      where table_name = ? and row_id in (select value from json_each(?)) group by row_id`)
    .all(table, JSON.stringify(ids))
  return new Map(rows.map(({ row_id, fields }) => [row_id, JSON.parse(fields)]))
}

/**
 * Leaves out the fields that this device couldn't decrypt, so that they stay as they are on the backend. A field is
 * still pushed if the user has given it a new value.
 */
function omitUnreadableFields({ sync_status: _, ...row }: LocalSyncRecord, unreadable: string[]): LocalSyncRecord {
  const pushed: Record<string, unknown> = { ...row }
  for (const field of unreadable) {
    const hasNewValue = row[field] && row[field] !== UNREADABLE_TEXT
    if (!hasNewValue) delete pushed[field]
  }
  return pushed as LocalSyncRecord
}

/**
 * When the user saves a day (`entries`) or a chapter (`syntheses`), the window also sends the `updated_at` of the
 * version that the user has edited. If the row has changed since then, it isn't saved. But a push changes `updated_at`
 * without changing the text. So the `updated_at` from before the push is remembered and still accepted.
 */
const VERSIONED_TABLES: SyncedTable[] = ['entries', 'syntheses']

/** Marks pushed rows as synced. Rows that the user has changed during the push stay dirty. */
export function markSyncedBatch(table: SyncedTable, confirmations: SyncAcknowledgement[]): void {
  const selectRow = getDatabase().prepare<[string], { updated_at: string; sync_status: string }>(
    `select updated_at, sync_status from ${requireSyncTable(table)} where id = ?`,
  )
  const updateRow = getDatabase().prepare(`update ${table} set updated_at = ?, sync_status = ? where id = ?`)
  getDatabase().transaction(() => {
    for (const { id, serverUpdatedAt } of confirmations) {
      forgetPush(id)
      const row = selectRow.get(id)
      if (!row || row.sync_status === 'synced') continue
      const wasChangedDuringPush = row.sync_status === 'dirty'
      const newUpdatedAt = wasChangedDuringPush ? ensureLaterThan(row.updated_at, serverUpdatedAt) : serverUpdatedAt
      const newStatus = wasChangedDuringPush ? 'dirty' : 'synced'
      updateRow.run(newUpdatedAt, newStatus, id)
      if (VERSIONED_TABLES.includes(table)) recordTimestampChange(id, row.updated_at, newUpdatedAt)
      if (wasChangedDuringPush && table === 'entries') confirmPushedText(id)
    }
    if (table === 'chat_messages') keepMessageOrder(getChatIds(confirmations.map(({ id }) => id)))
  })()
}

function forgetPush(id: string) {
  idsBeingPushed.delete(id)
  unconfirmedVersions.delete(id)
}

/**
 * Returns the time of a change that the user made during a push. This time must be later than the one that the backend
 * gave to the pushed version. If it isn't, because this device's clock is behind, the result is the first millisecond
 * after the backend's time.
 */
function ensureLaterThan(localTime: string, serverTime: string): string {
  const earliest = millisecondAfter(serverTime)
  return Date.parse(localTime) >= earliest ? localTime : new Date(earliest).toISOString()
}

/**
 * Call this when the backend has stored the pushed text. That text is then the last one that the backend and this
 * device have in common.
 */
function confirmPushedText(entryId: string) {
  getDatabase()
    .prepare('update unsynced_days set common_text = pushed_text, pushed_text = null where entry_id = ?')
    .run(entryId)
}

function getChatIds(messageIds: string[]): string[] {
  return getDatabase()
    .prepare<[string], string>(`
      select distinct chat_id from chat_messages where id in (select value from json_each(?))`)
    .pluck()
    .all(JSON.stringify(messageIds))
}

/** Call this when the push of these rows has failed. Marks those that are still "syncing" as dirty again. */
export function resetToDirtyBatch(table: SyncedTable, ids: string[]): void {
  for (const id of ids) idsBeingPushed.delete(id)
  getDatabase()
    .prepare(`
      update ${requireSyncTable(table)} set sync_status = 'dirty'
      where sync_status = 'syncing' and id in (select value from json_each(?))`)
    .run(JSON.stringify(ids))
}
