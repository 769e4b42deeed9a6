import { beforeEach, expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '#main/db/connection.ts'

useTestJournal()

const ids = { entry: '', moment: '', thread: '', chat: '' }

beforeEach(() => {
  ids.entry = addRow('entries', { entry_date: '2026-01-01', content: '[]' })
  ids.moment = addRow('moments', { entry_id: ids.entry, name: 'Harbour walk' })
  ids.thread = addRow('threads', { name: 'The sea' })
  ids.chat = addRow('chats', {})
  addRow('relations', { entry_id: ids.entry, moment_id: ids.moment, thread_id: ids.thread })
  addRow('quotes', { moment_id: ids.moment })
  addRow('entry_analysis', { entry_id: ids.entry })
  addRow('pinned_items', { item_type: 'reflection', chat_id: ids.chat })
  addRow('settings', {})
  getDatabase().exec('delete from change_logs')
})

const readChangeLog = () =>
  getDatabase()
    .prepare('select table_name, action, entry_id, entry_date, moment_id, thread_id from change_logs order by id')
    .raw()
    .all() as unknown[][]

test.each([
  ['finishing a day', "update entries set is_finished = 1, content = '[1]'", 'status_change'],
  ['deleting a day', "update entries set deleted_at = '2026'", 'status_change'],
  ['emptying a day', 'update entries set content = null, deleted_at = deleted_at', 'upsert'],
  ['writing on a day', "update entries set content = '[1]', word_count = 1", 'upsert'],
  ['permanently deleting a day', 'delete from entries', 'delete'],
])('%s is logged once', (_case, statement, action) => {
  getDatabase().exec(statement)
  expect(readChangeLog().filter(([table]) => table === 'entries')).toEqual([
    ['entries', action, ids.entry, '2026-01-01', null, null],
  ])
})

test('a soft deletion is logged as a change, with the ids of the entry, the moment and the thread', () => {
  for (const table of ['moments', 'threads', 'relations', 'quotes', 'entry_analysis', 'pinned_items', 'settings']) {
    getDatabase().exec(`update ${table} set deleted_at = '2026'`)
  }
  const { entry, moment, thread } = ids
  expect(readChangeLog()).toEqual([
    ['moments', 'upsert', entry, null, moment, null],
    ['threads', 'upsert', null, null, null, thread],
    ['relations', 'upsert', entry, null, moment, thread],
    ['quotes', 'upsert', null, null, moment, null],
    ['entry_analysis', 'upsert', entry, null, null, null],
    ['pinned_items', 'upsert', null, null, null, null],
    ['settings', 'upsert', null, null, null, null],
  ])
})

test('changes by sync, and of columns that the page never shows, are not logged', () => {
  for (const table of [
    'entries',
    'moments',
    'threads',
    'relations',
    'quotes',
    'entry_analysis',
    'pinned_items',
    'settings',
  ]) {
    getDatabase().exec(`update ${table} set updated_at = '2027', sync_status = 'syncing'`)
  }
  getDatabase().exec(`update moments set content = 'text', significance = 'low'; update settings set display_name = 'Ada';
    update relations set tags = '[]'; update entries set word_count = 5`)
  expect(readChangeLog()).toEqual([])
})

test('a search finds a renamed moment by its new name, also without accents or by its first two letters', () => {
  getDatabase().prepare('update moments set name = ?').run('Über the hill')
  const countMatches = (query: string) =>
    getDatabase().prepare('select count(*) from moments_fts where moments_fts match ?').pluck().get(query)
  expect([countMatches('ub*'), countMatches('harbour'), countMatches('hill')]).toEqual([1, 0, 1])
  getDatabase().exec('delete from moments')
  expect(countMatches('hill')).toBe(0)
})

test('permanently deleting a day deletes everything that belongs to it, but not its pin', () => {
  const attachment_id = addRow('entry_attachments', { entry_id: ids.entry, storage_key: 'key' })
  addRow('thread_attachments', { thread_id: ids.thread, attachment_id })
  addRow('moment_attachments', { moment_id: ids.moment, attachment_id })
  addRow('pinned_items', { item_type: 'moment', moment_id: ids.moment })
  addRow('pinned_items', { item_type: 'entry', entry_date: '2026-01-01' })
  const chat_id = addRow('chats', { entry_id: ids.entry })
  const assistant_message_id = addRow('chat_messages', { chat_id })
  addRow('reflection_attention_state', { reflection_id: chat_id, assistant_message_id, created_at: '2026' })

  getDatabase().exec('delete from entries')

  const countRows = (table: string) => getDatabase().prepare(`select count(*) from ${table}`).pluck().get()
  for (const table of ['moments', 'quotes', 'relations', 'entry_analysis', 'entry_attachments', 'thread_attachments']) {
    expect([table, countRows(table)]).toEqual([table, 0])
  }
  expect([countRows('chats'), countRows('chat_messages'), countRows('reflection_attention_state')]).toEqual([1, 0, 0])
  expect(getDatabase().prepare('select item_type from pinned_items order by 1').pluck().all()).toEqual([
    'entry',
    'reflection',
  ])
})

test.each([
  ['a second entry of a day', () => addRow('entries', { entry_date: '2026-01-01' })],
  ['a second settings row', () => addRow('settings', { deleted_at: '2026' })],
  ['a second live analysis of an entry', () => addRow('entry_analysis', { entry_id: ids.entry })],
  ['a vector that is ready but missing', () => addRow('moment_embeddings', { moment_id: ids.moment, status: 'ready' })],
])('the database refuses %s', (_case, addInvalidRow) => {
  expect(addInvalidRow).toThrow(/constraint failed/)
})

test('an entry can have several deleted analyses', () => {
  addRow('entry_analysis', { entry_id: ids.entry, deleted_at: '2026' })
  addRow('entry_analysis', { entry_id: ids.entry, deleted_at: '2026' })
})
