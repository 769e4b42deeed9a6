/**
 * Opens an empty, encrypted journal for each test of a file:
 *
 *     useTestJournal()
 *
 *     test('…', () => {
 *       const entry_id = addRow('entries', { entry_date: '2026-03-01' })
 *       addRow('moments', { entry_id, name: 'A walk' })
 *       …
 */

import { randomUUID } from 'node:crypto'
import { afterEach, beforeEach } from 'vitest'
import { toStoredRow } from '#db/records/stored.ts'
import { SYNC_STATUS } from '#db/records/sync-columns.ts'
import { SYNCED_TABLES } from '#db/records/synced-tables.ts'
import type { Tables } from '#db/records/tables.ts'
import { getDatabase } from '#main/db/connection.ts'
import { createInsertStatement, getEmptyJournalFile, openJournalCopy } from './test-journal-file.ts'

export function useTestJournal() {
  let close = () => {}
  beforeEach(() => {
    close = openTestJournal()
  })
  afterEach(() => close())
}

/** Opens an empty journal. Returns a function that closes and deletes it. */
export const openTestJournal = () => openJournalCopy(getEmptyJournalFile())

/** Inserts a row and returns its id. Required columns that the test doesn't set get a default value. */
export function addRow<Table extends keyof Tables>(table: Table, row: Partial<Tables[Table]>): string {
  const isSynced = (SYNCED_TABLES as readonly string[]).includes(table)
  const syncColumns = { id: randomUUID(), updated_at: new Date().toISOString(), sync_status: SYNC_STATUS.SYNCED }
  const columns: Record<string, unknown> = {
    ...(isSynced && syncColumns),
    ...REQUIRED_COLUMNS[table],
    ...toStoredRow(row),
  }
  getDatabase().prepare(createInsertStatement(table, columns)).run(columns)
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
