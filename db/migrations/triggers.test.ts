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

const changes = () =>
  getDatabase()
    .prepare('select table_name, action, entry_id, entry_date, moment_id, thread_id from change_logs order by id')
    .raw()
    .all() as unknown[][]

test.each([
  ['finishing a day', "update entries set is_finished = 1, content = '[1]'", 'status_change'],
  ['deleting a day', "update entries set deleted_at = '2026'", 'status_change'],
  ['emptying a day', 'update entries set content = null, deleted_at = deleted_at', 'upsert'],
  ['writing on a day', "update entries set content = '[1]', word_count = 1", 'upsert'],
  ['removing a day for good', 'delete from entries', 'delete'],
])('%s tells the window once', (_case, statement, action) => {
  getDatabase().exec(statement)
  expect(changes().filter(([table]) => table === 'entries')).toEqual([
    ['entries', action, ids.entry, '2026-01-01', null, null],
  ])
})

test('deleting softly is a change of the row, and names all that it concerns', () => {
  for (const table of ['moments', 'threads', 'relations', 'quotes', 'entry_analysis', 'pinned_items', 'settings']) {
    getDatabase().exec(`update ${table} set deleted_at = '2026'`)
  }
  const { entry, moment, thread } = ids
  expect(changes()).toEqual([
    ['moments', 'upsert', entry, null, moment, null],
    ['threads', 'upsert', null, null, null, thread],
    ['relations', 'upsert', entry, null, moment, thread],
    ['quotes', 'upsert', null, null, moment, null],
    ['entry_analysis', 'upsert', entry, null, null, null],
    ['pinned_items', 'upsert', null, null, null, null],
    ['settings', 'upsert', null, null, null, null],
  ])
})

test('what sync does to a row, and what the window never shows, stays silent', () => {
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
  expect(changes()).toEqual([])
})

test('a search finds a moment by its new name only, without accents and by two letters', () => {
  getDatabase().prepare('update moments set name = ?').run('Über the hill')
  const found = (query: string) =>
    getDatabase().prepare('select count(*) from moments_fts where moments_fts match ?').pluck().get(query)
  expect([found('ub*'), found('harbour'), found('hill')]).toEqual([1, 0, 1])
  getDatabase().exec('delete from moments')
  expect(found('hill')).toBe(0)
})

test('a day that is removed for good takes with it all that hangs on it, but not its pin', () => {
  const attachment_id = addRow('entry_attachments', { entry_id: ids.entry, storage_key: 'key' })
  addRow('thread_attachments', { thread_id: ids.thread, attachment_id })
  addRow('moment_attachments', { moment_id: ids.moment, attachment_id })
  addRow('pinned_items', { item_type: 'moment', moment_id: ids.moment })
  addRow('pinned_items', { item_type: 'entry', entry_date: '2026-01-01' })
  const chat_id = addRow('chats', { entry_id: ids.entry })
  const assistant_message_id = addRow('chat_messages', { chat_id })
  addRow('reflection_attention_state', { reflection_id: chat_id, assistant_message_id, created_at: '2026' })

  getDatabase().exec('delete from entries')

  const left = (table: string) => getDatabase().prepare(`select count(*) from ${table}`).pluck().get()
  for (const table of ['moments', 'quotes', 'relations', 'entry_analysis', 'entry_attachments', 'thread_attachments']) {
    expect([table, left(table)]).toEqual([table, 0])
  }
  expect([left('chats'), left('chat_messages'), left('reflection_attention_state')]).toEqual([1, 0, 0])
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
])('the file refuses %s', (_case, add) => {
  expect(add).toThrow(/constraint failed/)
})

test('a deleted analysis stands in nobody’s way', () => {
  addRow('entry_analysis', { entry_id: ids.entry, deleted_at: '2026' })
  addRow('entry_analysis', { entry_id: ids.entry, deleted_at: '2026' })
})
