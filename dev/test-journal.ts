/**
 * A real, encrypted, empty journal for each test of a file:
 *
 *     useTestJournal()
 *
 *     test('…', () => {
 *       const entry_id = addRow('entries', { entry_date: '2026-03-01' })
 *       addRow('moments', { entry_id, name: 'A walk' })
 *       …
 */

import { createHash, randomUUID } from 'node:crypto'
import { existsSync, renameSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach } from 'vitest'
import { MIGRATIONS } from '#db/migrations/all.ts'
import { SPEED_INDEXES } from '#db/migrations/speed-indexes.ts'
import { toStored } from '#db/records/stored.ts'
import { SYNC_STATUS } from '#db/records/sync-columns.ts'
import { SYNCED_TABLES } from '#db/records/synced-tables.ts'
import type { Tables } from '#db/records/tables.ts'
import { db } from '#main/db/connection.ts'
import { runMigrations } from '#main/db/migrate.ts'
import { openEncryptedDatabase } from '#main/db/open-encrypted-database.ts'
import { insertStatement, openCopy } from './made-up-journal.ts'
import { testDatabaseKeyHex } from './test-user.ts'

export function useTestJournal() {
  let close = () => {}
  beforeEach(() => {
    close = openTestJournal()
  })
  afterEach(() => close())
}

/** Opens an empty journal and answers how to close it. */
export const openTestJournal = () => openCopy(emptyJournal())

/** Migrating takes longer than copying a migrated file, so one is kept in the system's temporary folder. */
function emptyJournal(): string {
  const schema = JSON.stringify([MIGRATIONS, SPEED_INDEXES])
  const path = join(tmpdir(), `orvale-empty-journal-${createHash('sha256').update(schema).digest('hex').slice(0, 16)}`)
  if (existsSync(path)) return path
  const unfinished = `${path}.${randomUUID()}`
  const connection = openEncryptedDatabase(unfinished, testDatabaseKeyHex())
  runMigrations(connection, MIGRATIONS)
  for (const statement of SPEED_INDEXES) connection.exec(statement)
  connection.close()
  renameSync(unfinished, path)
  return path
}

/** Inserts a synced row with what the test says of it and something sensible for the rest. Answers its id. */
export function addRow<Table extends keyof Tables>(table: Table, row: Partial<Tables[Table]>): string {
  const id = randomUUID()
  const synced = (SYNCED_TABLES as readonly string[]).includes(table)
  const columns: Record<string, unknown> = {
    ...(synced && { id, updated_at: new Date().toISOString(), sync_status: SYNC_STATUS.SYNCED }),
    ...REQUIRED_COLUMNS[table],
    ...toStored(row),
  }
  db().prepare(insertStatement(table, columns)).run(columns)
  return String(columns.id)
}

const REQUIRED_COLUMNS: { [Table in keyof Tables]?: Partial<Tables[Table]> } = {
  entries: { entry_date: '2026-01-01' },
  entry_attachments: { attachment_type: 'image', metadata: '{}' },
  moments: { date: '2026-01-01' },
  moment_embeddings: { model: 'test-model', dimensions: 768 },
  quotes: { content: 'A quote' },
  pinned_items: { item_type: 'entry' },
  reflection_personas: { name: 'A persona', instructions: 'Be kind.' },
  chats: { model: 'test-model' },
  chat_messages: { role: 'user', content: 'A message' },
}
