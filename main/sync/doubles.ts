/**
 * Two devices can each make a row for the same thing: a day, the settings, a pin. Such rows meet: the one here takes the id
 * that the backend knows, never the reverse, since another device would go on failing at a new id.
 */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { db } from '../db/connection.ts'
import { notifyChangeLogsWritten } from '../db-ops/change-notices.ts'
import { writeTime } from '../db-ops/records.ts'
import { getReferencesTo } from './references.ts'
import { requireSyncTable } from './sync-store.ts'

/** What a row is known by besides its id. Only live rows exclude each other, except where deleted ones come back. */
const OTHER_KEYS: { [Table in SyncedTable]?: { columns: string[]; alsoDeleted?: true } } = {
  entries: { columns: ['entry_date'], alsoDeleted: true },
  settings: { columns: [], alsoDeleted: true },
  entry_analysis: { columns: ['entry_id'] },
  moment_embeddings: { columns: ['moment_id'] },
  moment_attachments: { columns: ['moment_id', 'attachment_id'] },
  thread_attachments: { columns: ['thread_id', 'attachment_id'] },
  syntheses: { columns: ['period_kind', 'period_key'] },
  monthly_syntheses: { columns: ['month_key'] },
  pinned_items: { columns: ['item_type', 'moment_id', 'thread_id', 'chat_id', 'entry_date'] },
}

/** The row here that stands for the same thing under another id. */
export function findDouble(table: SyncedTable, row: Record<string, unknown> & { id: string }): string | null {
  const key = OTHER_KEYS[table]
  if (!key || (!key.alsoDeleted && row.deleted_at)) return null
  const conditions = ['id <> @id', ...key.columns.map((column) => `${column} is @${column}`)]
  if (!key.alsoDeleted) conditions.push('deleted_at is null')
  const values = Object.fromEntries(['id', ...key.columns].map((column) => [column, row[column] ?? null]))
  const id = db()
    .prepare<[object], string>(`select id from ${table} where ${conditions.join(' and ')}`)
    .pluck()
    .get(values)
  return id ?? null
}

/** Inside a transaction: everything that refers to the row goes with it, and has to be pushed again. */
export function giveId(table: SyncedTable, from: string, to: string): void {
  db().pragma('defer_foreign_keys = on') // until the end of the transaction
  db().prepare(`update ${table} set id = ? where id = ?`).run(to, from)
  if (table === 'entries') logNewId(from, to)
  const now = writeTime()
  for (const { table: child, column, follows, isSynced } of getReferencesTo(table)) {
    if (follows) continue
    const changed = isSynced ? `, sync_status = 'dirty', updated_at = @now` : ''
    db().prepare(`update ${child} set ${column} = @to${changed} where ${column} = @from`).run({ from, to, now })
  }
}

/** No trigger watches ids, and pages know a day by its id too. */
function logNewId(from: string, to: string) {
  db()
    .prepare(`
      insert into change_logs (table_name, entity_id, entry_id, entry_date, action)
      select 'entries', id, id, entry_date, 'status_change' from entries where id = @to
      union all select 'entries', @from, @from, entry_date, 'delete' from entries where id = @to`)
    .run({ from, to })
}

/** What a push finds out. While this device still has a row with that id, its deletion has to reach the backend first. */
export function takeRemoteId(table: SyncedTable, id: string, remoteId: string): void {
  db().transaction(() => {
    if (
      db()
        .prepare(`select 1 from ${requireSyncTable(table)} where id = ?`)
        .get(remoteId)
    )
      return
    giveId(table, id, remoteId)
    db().prepare(`update ${table} set sync_status = 'dirty' where id = ?`).run(remoteId)
  })()
  notifyChangeLogsWritten()
}
