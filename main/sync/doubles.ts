/**
 * Two devices can each make a row for the same thing: a day, the settings, a pin. Such rows meet: the one here takes the id
 * that the backend knows, never the reverse, since another device would go on failing at a new id.
 */

import type { SyncedTable } from '#db/records/synced-tables.ts'
import { OTHER_KEYS } from '#shared/sync-tables.ts'
import { db } from '../db/connection.ts'
import { notifyChangeLogsWritten } from '../db-ops/change-notices.ts'
import { writeTime } from '../db-ops/records.ts'
import { getReferencesTo } from './references.ts'
import { requireSyncTable } from './sync-store.ts'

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
    const taken = db().prepare(`select 1 from ${requireSyncTable(table)} where id = ?`)
    if (taken.get(remoteId)) return
    giveId(table, id, remoteId)
    db().prepare(`update ${table} set sync_status = 'dirty' where id = ?`).run(remoteId)
  })()
  notifyChangeLogsWritten()
}
