/**
 * Keeps the `sync_status` of rows while they are pushed: dirty → syncing → synced. If the user changes a row during its
 * push, it becomes dirty again, and stays dirty when the backend confirms the earlier version.
 */

import { fromStored } from '#db/records/stored.ts'
import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import { type LocalSyncRecord, type SyncAcknowledgement, UNREADABLE_TEXT } from '#services/sync/worker-messages.ts'
import { getDatabase } from '../db/connection.ts'
import { keepMessageOrder } from '../db-ops/chat-messages.ts'
import { millisecondAfter } from '../db-ops/records.ts'
import { recordTimestampChange } from '../db-ops/row-versions.ts'
import { requireSyncTable } from './sync-store.ts'

/**
 * Ids of the rows that are being pushed. A row that is changed during its push isn't claimed again before the backend
 * has answered, although several batches are sent at once. Otherwise the answer to its first version would confirm
 * changes that the backend never received.
 */
const idsBeingPushed = new Set<string>()

/**
 * Pushed versions of rows that the backend hasn't confirmed, by id. Such a version may have arrived all the same. The
 * next pull then brings it back with the backend's time, which can be later than that of a newer change on this device.
 * For days, the table `unsynced_days` holds this.
 */
const unconfirmedVersions = new Map<string, LocalSyncRecord>()

/** Removes the unconfirmed versions from memory. Call this when the journal is locked, because they are readable. */
export const forgetUnconfirmedVersions = () => unconfirmedVersions.clear()

/** Whether a pulled row is a version that this device has pushed itself, without getting a confirmation. */
export function isOwnUnconfirmedPush(pulled: LocalSyncRecord): boolean {
  const sent = unconfirmedVersions.get(pulled.id)
  return sent !== undefined && hasSameValues(pulled, sent)
}

export function hasSameValues({ updated_at: _, ...pulled }: LocalSyncRecord, row: LocalSyncRecord): boolean {
  return Object.entries(pulled).every(([column, value]) => JSON.stringify(value) === JSON.stringify(row[column]))
}

/** Makes the rows dirty again that an interrupted cycle has claimed and not pushed. */
export function resetSyncingToDirty(): void {
  idsBeingPushed.clear()
  for (const table of SYNCED_TABLES) {
    getDatabase().prepare(`update ${table} set sync_status = 'dirty' where sync_status = 'syncing'`).run()
  }
}

/**
 * Marks dirty rows as syncing and returns them. The oldest changes come first, so that the times that the backend gives
 * them are in the same order. Images come by their day, newest first.
 */
export function claimDirtyRowsForPush(table: SyncedTable, limit: number): LocalSyncRecord[] {
  requireSyncTable(table)
  const order =
    table === 'entry_attachments'
      ? '(select entry_date from entries where entries.id = entry_id) desc, updated_at'
      : 'updated_at'
  return getDatabase().transaction(() => {
    const rows = getDatabase()
      .prepare<[string, number], LocalSyncRecord>(`
        select * from ${table} where sync_status = 'dirty' and id not in (select value from json_each(?))
        order by ${order} limit ?`)
      .all(JSON.stringify([...idsBeingPushed]), limit)
    for (const { id } of rows) idsBeingPushed.add(id)
    const ids = JSON.stringify(rows.map(({ id }) => id))
    getDatabase()
      .prepare(`update ${table} set sync_status = 'syncing' where id in (select value from json_each(?))`)
      .run(ids)
    if (table === 'entries') rememberPushedTexts(ids)
    const unreadable = getUnreadableFields(table, ids)
    const claimed = rows.map((row) => omitUnreadableFields(fromStored(row), unreadable.get(row.id) ?? []))
    if (table !== 'entries') for (const row of claimed) unconfirmedVersions.set(row.id, row)
    return claimed
  })()
}

/**
 * Remembers the texts of days that are being pushed until the backend confirms them. If a confirmation is lost, the
 * next pull brings the text back, and it is recognised as this device's own.
 */
function rememberPushedTexts(ids: string) {
  getDatabase()
    .prepare(`
      insert into unsynced_days (entry_id, pushed_text)
      select id, coalesce(iif(deleted_at is null, content, null), '[]') from entries
      where id in (select value from json_each(?))
      on conflict (entry_id) do update set pushed_text = excluded.pushed_text`)
    .run(ids)
}

function getUnreadableFields(table: SyncedTable, ids: string): Map<string, string[]> {
  const fields = getDatabase()
    .prepare<[string, string], { row_id: string; fields: string }>(`
      select row_id, json_group_array(field) as fields from unreadable_fields
      where table_name = ? and row_id in (select value from json_each(?)) group by row_id`)
    .all(table, ids)
  return new Map(fields.map(({ row_id, fields }) => [row_id, JSON.parse(fields)]))
}

/**
 * Leaves out the fields that this device couldn't decrypt, so that they stay as they are on the backend. Those that the
 * user has given a new value since are pushed.
 */
function omitUnreadableFields({ sync_status: _, ...row }: LocalSyncRecord, unreadable: string[]): LocalSyncRecord {
  const isStillEmpty = (field: string) => !row[field] || row[field] === UNREADABLE_TEXT
  const kept = Object.entries(row).filter(([field]) => !unreadable.includes(field) || !isStillEmpty(field))
  return Object.fromEntries(kept) as LocalSyncRecord
}

/** Days and chapters. A save from one of their editors names the version that it is based on, by its `updated_at`. */
const VERSIONED_TABLES: SyncedTable[] = ['entries', 'syntheses']

export function markSyncedBatch(table: SyncedTable, rows: SyncAcknowledgement[]): void {
  const find = getDatabase().prepare<[string], { updated_at: string; sync_status: string }>(
    `select updated_at, sync_status from ${requireSyncTable(table)} where id = ?`,
  )
  const update = getDatabase().prepare(`update ${table} set updated_at = ?, sync_status = ? where id = ?`)
  getDatabase().transaction(() => {
    for (const { id, serverUpdatedAt } of rows) {
      idsBeingPushed.delete(id)
      unconfirmedVersions.delete(id)
      const row = find.get(id)
      if (!row || row.sync_status === 'synced') continue
      const hasChangedSince = row.sync_status === 'dirty'
      const now = hasChangedSince ? moveTimeAfter(row.updated_at, serverUpdatedAt) : serverUpdatedAt
      update.run(now, hasChangedSince ? 'dirty' : 'synced', id)
      if (VERSIONED_TABLES.includes(table)) recordTimestampChange(id, row.updated_at, now)
      if (hasChangedSince && table === 'entries') confirmPushedText(id)
    }
    if (table === 'chat_messages') keepMessageOrder(getChatIds(rows.map(({ id }) => id)))
  })()
}

function getChatIds(messageIds: string[]): string[] {
  return getDatabase()
    .prepare<[string], string>(`
      select distinct chat_id from chat_messages where id in (select value from json_each(?))`)
    .pluck()
    .all(JSON.stringify(messageIds))
}

/**
 * Returns the time of a local change that was made after the version that the backend has just confirmed. If this
 * device's clock is behind, the time is moved to just after that of the backend.
 */
function moveTimeAfter(localTime: string, serverTime: string): string {
  const after = millisecondAfter(serverTime)
  return Date.parse(localTime) >= after ? localTime : new Date(after).toISOString()
}

function confirmPushedText(entryId: string) {
  getDatabase()
    .prepare('update unsynced_days set common_text = pushed_text, pushed_text = null where entry_id = ?')
    .run(entryId)
}

export function resetToDirtyBatch(table: SyncedTable, ids: string[]): void {
  for (const id of ids) idsBeingPushed.delete(id)
  getDatabase()
    .prepare(`
      update ${requireSyncTable(table)} set sync_status = 'dirty'
      where sync_status = 'syncing' and id in (select value from json_each(?))`)
    .run(JSON.stringify(ids))
}
