import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import {
  deletePinsByEntryId,
  getPinnedItems,
  getPinnedStatus,
  pinItem,
  reorderPinnedItems,
  unpinItem,
} from './pinned.ts'

const DELETED_AT = '2026-01-01T00:00:00.000Z'

useTestJournal()

const listLabels = () => getPinnedItems().map(({ label, position }) => [label, position])

test('adds a new pin at the end, and pins the same item only once', () => {
  for (const position of [0, 1, 5]) pinDay(`2026-01-0${position + 1}`, position)
  const target = { type: 'moment', id: addRow('moments', { entry_id: addRow('entries', {}), name: 'A run' }) } as const
  const { id } = pinItem(target)
  expect(pinItem(target)).toEqual({ id, alreadyPinned: true })
  expect(getPinnedStatus(target)).toEqual({ isPinned: true, pinnedId: id })
  expect(listLabels().at(-1)).toEqual(['A run', 6])
  unpinItem(id)
  expect(getPinnedStatus(target)).toEqual({ isPinned: false, pinnedId: null })
})

test('leaves out pins of deleted items, and keeps the pin of a day without an entry', () => {
  const entry_id = addRow('entries', { entry_date: '2026-02-01', deleted_at: DELETED_AT })
  const pins = [
    { item_type: 'moment', moment_id: addRow('moments', { entry_id, name: 'Gone', deleted_at: DELETED_AT }) },
    { item_type: 'thread', thread_id: addRow('threads', { name: 'Running' }) },
    { item_type: 'reflection', chat_id: addRow('chats', { name: 'A talk', deleted_at: DELETED_AT }) },
    { item_type: 'reflection', chat_id: null },
    { item_type: 'entry', entry_date: '2026-02-01' },
    { item_type: 'entry', entry_date: '2026-02-02' },
    { item_type: 'song' as 'entry', entry_date: '2026-02-02' },
  ] as const
  for (const [position, pin] of pins.entries()) addRow('pinned_items', { ...pin, position })
  addRow('pinned_items', { item_type: 'entry', entry_date: '2026-02-03', position: null })
  expect(listLabels()).toEqual([
    ['2026-02-03', 0],
    ['Running', 1],
    ['2026-02-02', 5],
  ])
})

test.each([
  ['an unknown id takes up a position', ['c', 'x', 'a'], { a: 2, b: 1, c: 0 }],
  ['an id that is listed twice gets its later position', ['a', 'b', 'a'], { a: 2, b: 1, c: 2 }],
])('stores the order of pins: %s', (_case, order, positions) => {
  for (const [position, id] of ['a', 'b', 'c'].entries()) addRow('pinned_items', { id, entry_date: id, position })
  reorderPinnedItems(order)
  expect(Object.fromEntries(getPinnedItems().map(({ id, position }) => [id, position]))).toEqual(positions)
})

test('deletes the pins of a deleted day, even if they are older than its entry', () => {
  pinDay('2026-02-01', 0)
  pinDay('2026-02-02', 1)
  const entry = addRow('entries', { entry_date: '2026-02-01' })
  expect(deletePinsByEntryId(entry, DELETED_AT)).toBe(1)
  expect(deletePinsByEntryId('unknown', DELETED_AT)).toBe(0)
  expect(listLabels()).toEqual([['2026-02-02', 1]])
  expect(getDatabase().prepare("select count(*) from pinned_items where sync_status = 'dirty'").pluck().get()).toBe(1)
})

function pinDay(entry_date: string, position: number) {
  addRow('pinned_items', { item_type: 'entry', entry_date, position })
}
