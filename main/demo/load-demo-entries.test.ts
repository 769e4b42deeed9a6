import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { getEntryByDate } from '../db-ops/entries.ts'
import { datesForYear, loadDemoEntries } from './load-demo-entries.ts'

useTestJournal()

test('the same year always gives the same days', () => {
  const days = datesForYear(2026, 100)
  expect(days.slice(0, 6).map((day) => day.slice(5))).toEqual(['01-01', '01-02', '01-03', '01-05', '01-06', '01-08'])
  expect(days.at(-1)).toBe('2026-05-20')
})

test('the sample diary replaces existing entries, also its own when it is loaded again', () => {
  const entry_date = `${new Date().getFullYear()}-01-01`
  const entry_id = addRow('entries', { entry_date, content: '[]', is_finished: true })
  const moment_id = addRow('moments', { entry_id, date: entry_date })
  addRow('relations', { entry_id, moment_id, thread_id: addRow('threads', {}) })
  const chat = addRow('chats', { entry_id })
  addRow('entry_attachments', { entry_id, storage_key: 'a' })
  addRow('pinned_items', { item_type: 'entry', entry_date })

  const firstLoad = loadDemoEntries()
  expect(firstLoad).toMatchObject({ count: 100, overwrittenCount: 1, reflectionIds: [chat] })
  expect(firstLoad.entryIds[0]).toBe(entry_id)
  expect(getEntryByDate(entry_date)).toMatchObject({ id: entry_id, is_finished: false, deleted_at: null })
  const countRows = (table: string) =>
    getDatabase().prepare(`select count(*) from ${table} where deleted_at is null`).pluck().get()
  const tables = ['moments', 'relations', 'threads', 'chats', 'entry_attachments', 'pinned_items', 'entries']
  expect(tables.map(countRows)).toEqual([0, 0, 0, 0, 0, 1, 100])

  expect(loadDemoEntries()).toMatchObject({ overwrittenCount: 100, entryIds: firstLoad.entryIds, reflectionIds: [] })
})
