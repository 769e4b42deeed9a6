/**
 * The way of a row to the backend: dirty → syncing → synced. People write on meanwhile, and a row that was written since
 * it was claimed is dirty again when the backend confirms what it held before.
 */

import { fromStored } from '#db/records/stored.ts'
import { SYNCED_TABLES, type SyncedTable } from '#db/records/synced-tables.ts'
import { type LocalSyncRecord, type SyncAcknowledgement, UNREADABLE_TEXT } from '#services/sync/worker-messages.ts'
import { db } from '../db/connection.ts'
import { keepMessageOrder } from '../db-ops/chat-messages.ts'
import { justAfter } from '../db-ops/records.ts'
import { noteNewTime } from '../db-ops/row-versions.ts'
import { requireSyncTable } from './sync-store.ts'

/**
 * By id, from the claim until the answer. Several batches travel at once, and a row that is written again meanwhile stays
 * behind: the answer to its first version would otherwise count for words that the backend never got.
 */
const underway = new Set<string>()

/**
 * By id, what the backend has not confirmed. It can have arrived all the same, and then comes back with the backend's time,
 * which may pass that of a later change here. Days remember this in the journal itself.
 */
const unconfirmed = new Map<string, LocalSyncRecord>()

/** Whether a pulled row is no news but what this device sent itself. */
export function wasSentFromHere(pulled: LocalSyncRecord): boolean {
  const sent = unconfirmed.get(pulled.id)
  return sent !== undefined && hasSameValues(pulled, sent)
}

export function hasSameValues({ updated_at: _, ...pulled }: LocalSyncRecord, row: LocalSyncRecord): boolean {
  return Object.entries(pulled).every(([column, value]) => JSON.stringify(value) === JSON.stringify(row[column]))
}

/** What a cycle left behind that was interrupted. */
export function resetSyncingToDirty(): void {
  underway.clear()
  for (const table of SYNCED_TABLES) {
    db().prepare(`update ${table} set sync_status = 'dirty' where sync_status = 'syncing'`).run()
  }
}

/** The oldest changes first, so that the backend's times follow one another like ours. Of images the newest day. */
export function claimDirtyRowsForPush(table: SyncedTable, limit: number): LocalSyncRecord[] {
  requireSyncTable(table)
  const order =
    table === 'entry_attachments'
      ? '(select entry_date from entries where entries.id = entry_id) desc, updated_at'
      : 'updated_at'
  return db().transaction(() => {
    const rows = db()
      .prepare<[string, number], LocalSyncRecord>(`
        select * from ${table} where sync_status = 'dirty' and id not in (select value from json_each(?))
        order by ${order} limit ?`)
      .all(JSON.stringify([...underway]), limit)
    for (const { id } of rows) underway.add(id)
    const ids = JSON.stringify(rows.map(({ id }) => id))
    db().prepare(`update ${table} set sync_status = 'syncing' where id in (select value from json_each(?))`).run(ids)
    if (table === 'entries') rememberPushedTexts(ids)
    const unreadable = getUnreadableFields(table, ids)
    const claimed = rows.map((row) => withoutUnreadable(fromStored(row), unreadable.get(row.id) ?? []))
    if (table !== 'entries') for (const row of claimed) unconfirmed.set(row.id, row)
    return claimed
  })()
}

/** Until the backend confirms them: if it never can, the text that comes back is known to be this device's own. */
function rememberPushedTexts(ids: string) {
  db()
    .prepare(`
      insert into unsynced_days (entry_id, pushed_text)
      select id, coalesce(iif(deleted_at is null, content, null), '[]') from entries
      where id in (select value from json_each(?))
      on conflict (entry_id) do update set pushed_text = excluded.pushed_text`)
    .run(ids)
}

function getUnreadableFields(table: SyncedTable, ids: string): Map<string, string[]> {
  const fields = db()
    .prepare<[string, string], { row_id: string; fields: string }>(`
      select row_id, json_group_array(field) as fields from unreadable_fields
      where table_name = ? and row_id in (select value from json_each(?)) group by row_id`)
    .all(table, ids)
  return new Map(fields.map(({ row_id, fields }) => [row_id, JSON.parse(fields)]))
}

/** A field that could not be read stays as it is on the backend, until somebody here gives it a value. */
function withoutUnreadable({ sync_status: _, ...row }: LocalSyncRecord, unreadable: string[]): LocalSyncRecord {
  const isUnknown = (field: string) => !row[field] || row[field] === UNREADABLE_TEXT
  const kept = Object.entries(row).filter(([field]) => !unreadable.includes(field) || !isUnknown(field))
  return Object.fromEntries(kept) as LocalSyncRecord
}

/** Days and chapters, whose editors say which version they have seen. */
const VERSIONED_TABLES: SyncedTable[] = ['entries', 'syntheses']

export function markSyncedBatch(table: SyncedTable, rows: SyncAcknowledgement[]): void {
  const find = db().prepare<[string], { updated_at: string; sync_status: string }>(
    `select updated_at, sync_status from ${requireSyncTable(table)} where id = ?`,
  )
  const update = db().prepare(`update ${table} set updated_at = ?, sync_status = ? where id = ?`)
  db().transaction(() => {
    for (const { id, serverUpdatedAt } of rows) {
      underway.delete(id)
      unconfirmed.delete(id)
      const row = find.get(id)
      if (!row || row.sync_status === 'synced') continue
      const isWrittenSince = row.sync_status === 'dirty'
      const now = isWrittenSince ? laterOf(row.updated_at, serverUpdatedAt) : serverUpdatedAt
      update.run(now, isWrittenSince ? 'dirty' : 'synced', id)
      if (VERSIONED_TABLES.includes(table)) noteNewTime(id, row.updated_at, now)
      if (isWrittenSince && table === 'entries') confirmPushedText(id)
    }
    if (table === 'chat_messages') keepMessageOrder(getChatIds(rows.map(({ id }) => id)))
  })()
}

function getChatIds(messageIds: string[]): string[] {
  return db()
    .prepare<[string], string>(`
      select distinct chat_id from chat_messages where id in (select value from json_each(?))`)
    .pluck()
    .all(JSON.stringify(messageIds))
}

/** The time of a local change that came after what the backend confirms, by this clock or another. */
function laterOf(localTime: string, serverTime: string): string {
  const after = justAfter(serverTime)
  return Date.parse(localTime) >= after ? localTime : new Date(after).toISOString()
}

function confirmPushedText(entryId: string) {
  db().prepare('update unsynced_days set common_text = pushed_text, pushed_text = null where entry_id = ?').run(entryId)
}

export function resetToDirtyBatch(table: SyncedTable, ids: string[]): void {
  for (const id of ids) underway.delete(id)
  db()
    .prepare(`
      update ${requireSyncTable(table)} set sync_status = 'dirty'
      where sync_status = 'syncing' and id in (select value from json_each(?))`)
    .run(JSON.stringify(ids))
}
