import { expect, test, vi } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { registerNoticeWindow } from '../ipc/notices.ts'
import { consumeChangeMoments, pruneProcessedChangeMoments } from './change-feed.ts'
import { notifyFinishedEntriesArrived, onDatabaseChanged, onFinishedEntriesArrived } from './change-notices.ts'
import { isUnchangedSince, nextWriteTime, notifyLocalWrite, tombstone, tombstoneRowsBy } from './records.ts'

useTestJournal()

test.each([
  ['all changes are in the past', '2020-01-01T00:00:00.000Z', null],
  ['a change on this device is in the future', '2999-01-01T00:00:00.000Z', '2999-01-01T00:00:00.001Z'],
  ['a time from the backend is after the year 9999', '275760-09-13T00:00:00+00:00', null],
  ['a time from the backend is in the future', '2999-01-01T00:00:00.123999+00:00', '2999-01-01T00:00:00.124Z'],
])('gives a write a later time than all earlier ones: %s', (_case, updated_at, expected) => {
  for (const sync_status of ['synced', 'dirty', 'syncing'] as const) addRow('threads', { sync_status })
  addRow('quotes', { moment_id: addRow('moments', { entry_id: addRow('entries', {}) }), updated_at })
  const before = new Date().toISOString()
  const now = nextWriteTime()
  if (expected) expect(now).toBe(expected)
  else expect(now >= before && now <= new Date(Date.now() + 1).toISOString()).toBe(true)
})

test('recognises whether a row has changed since a time', () => {
  const id = addRow('threads', { updated_at: '2026-03-01T00:00:00.000Z' })
  expect(isUnchangedSince('threads', id, '2026-03-01T00:00:00.000Z')).toBe(true)
  tombstone('threads', [id], nextWriteTime())
  expect(isUnchangedSince('threads', id, '2026-03-01T00:00:00.000Z')).toBe(false)
})

test('deletes only live rows, from lists of any length', () => {
  const earlier = '2026-01-01T00:00:00.000Z'
  const now = '2026-02-02T00:00:00.000Z'
  const deleted = addRow('threads', { name: 'gone', updated_at: earlier, deleted_at: earlier })
  const live = addRow('threads', { name: 'live' })
  addRow('threads', { name: 'other' })
  const unknownIds = Array.from({ length: 40_000 }, (_, index) => `unknown ${index}`)
  expect(tombstone('threads', [...unknownIds, deleted, live], now)).toBe(1)
  expect(tombstoneRowsBy('threads', 'name', ['gone', 'live'], now)).toBe(0)
  const rows = getDatabase().prepare('select name, deleted_at, sync_status from threads order by name').raw().all()
  expect(rows).toEqual([
    ['gone', earlier, 'synced'],
    ['live', now, 'dirty'],
    ['other', null, 'synced'],
  ])
})

test('sends one notification for several writes, after the commit', async () => {
  const noticeWindow = { isDestroyed: false, send: vi.fn() }
  const unregisterWindow = registerNoticeWindow(noticeWindow)
  const onChanged = vi.fn()
  const unsubscribe = onDatabaseChanged(() => {
    onChanged()
    if (onChanged.mock.calls.length === 1) notifyLocalWrite('write by a listener')
  })
  getDatabase().transaction(() => {
    for (const write of ['first', 'second', 'third']) notifyLocalWrite(write)
    expect(onChanged).not.toHaveBeenCalled()
  })()
  await Promise.resolve()
  expect(onChanged).toHaveBeenCalledTimes(1)
  await Promise.resolve()
  unsubscribe()
  unregisterWindow()
  expect(onChanged).toHaveBeenCalledTimes(2)
  expect(noticeWindow.send.mock.calls).toEqual([['db:changeLogs:written'], ['db:changeLogs:written']])
})

test('notifies about finished entries from other devices only if there are any', () => {
  const onArrived = vi.fn()
  const unsubscribe = onFinishedEntriesArrived(onArrived)
  notifyFinishedEntriesArrived([])
  notifyFinishedEntriesArrived(['a', 'b'])
  unsubscribe()
  expect(onArrived.mock.calls).toEqual([[['a', 'b']]])
})

test('returns each change of the feed once and in order, and deletes it a day later', () => {
  getDatabase().transaction(() => {
    for (let count = 0; count < 1200; count++) addRow('threads', {})
  })()
  const batches = [1, 2, 3, 4].map(() => consumeChangeMoments())
  expect(batches.map((changes) => changes.length)).toEqual([500, 500, 200, 0])
  const ids = batches.flat().map(({ id }) => id)
  expect(ids).toEqual(ids.toSorted((a, b) => a - b))
  expect(new Set(ids).size).toBe(1200)

  const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString()
  getDatabase().prepare('update change_logs set processed_at = ? where id <= ?').run(hoursAgo(25), ids[299])
  getDatabase()
    .prepare('update change_logs set processed_at = null, created_at = ? where id = ?')
    .run(hoursAgo(99), ids[0])
  expect(pruneProcessedChangeMoments()).toBe(299)
  expect(consumeChangeMoments().map(({ id }) => id)).toEqual([ids[0]])
})
