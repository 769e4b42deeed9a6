import { expect, test, vi } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { registerNoticeWindow } from '../ipc/notices.ts'
import { consumeChangeMoments, pruneProcessedChangeMoments } from './change-feed.ts'
import { notifyFinishedEntriesArrived, onDatabaseChanged, onFinishedEntriesArrived } from './change-notices.ts'
import { isUnchangedSince, nextWriteTime, notifyLocalWrite, tombstone, tombstoneRowsBy } from './records.ts'

useTestJournal()

test.each([
  ['the clock is ahead', '2020-01-01T00:00:00.000Z', null],
  ['a local write is ahead of the clock', '2999-01-01T00:00:00.000Z', '2999-01-01T00:00:00.001Z'],
  ['a backend answers a time that no clock shows', '275760-09-13T00:00:00+00:00', null],
  ['a pushed row carries the time of a backend ahead', '2999-01-01T00:00:00.123999+00:00', '2999-01-01T00:00:00.124Z'],
])('a write is later than all before it: %s', (_case, updated_at, expected) => {
  for (const sync_status of ['synced', 'dirty', 'syncing'] as const) addRow('threads', { sync_status })
  addRow('quotes', { moment_id: addRow('moments', { entry_id: addRow('entries', {}) }), updated_at })
  const before = new Date().toISOString()
  const now = nextWriteTime()
  if (expected) expect(now).toBe(expected)
  else expect(now >= before && now <= new Date(Date.now() + 1).toISOString()).toBe(true)
})

test('a row is unchanged until something writes it', () => {
  const id = addRow('threads', { updated_at: '2026-03-01T00:00:00.000Z' })
  expect(isUnchangedSince('threads', id, '2026-03-01T00:00:00.000Z')).toBe(true)
  tombstone('threads', [id], nextWriteTime())
  expect(isUnchangedSince('threads', id, '2026-03-01T00:00:00.000Z')).toBe(false)
})

test('a deletion takes live rows only, out of lists of any length', () => {
  const earlier = '2026-01-01T00:00:00.000Z'
  const now = '2026-02-02T00:00:00.000Z'
  const gone = addRow('threads', { name: 'gone', updated_at: earlier, deleted_at: earlier })
  const live = addRow('threads', { name: 'live' })
  addRow('threads', { name: 'other' })
  const many = Array.from({ length: 40_000 }, (_, index) => `unknown ${index}`)
  expect(tombstone('threads', [...many, gone, live], now)).toBe(1)
  expect(tombstoneRowsBy('threads', 'name', ['gone', 'live'], now)).toBe(0)
  const rows = getDatabase().prepare('select name, deleted_at, sync_status from threads order by name').raw().all()
  expect(rows).toEqual([
    ['gone', earlier, 'synced'],
    ['live', now, 'dirty'],
    ['other', null, 'synced'],
  ])
})

test('writes in one pass are announced once, when they are committed', async () => {
  const window = { isDestroyed: false, send: vi.fn() }
  const close = registerNoticeWindow(window)
  const changed = vi.fn()
  const stop = onDatabaseChanged(() => {
    changed()
    if (changed.mock.calls.length === 1) notifyLocalWrite('answer of a listener')
  })
  getDatabase().transaction(() => {
    for (const write of ['first', 'second', 'third']) notifyLocalWrite(write)
    expect(changed).not.toHaveBeenCalled()
  })()
  await Promise.resolve()
  expect(changed).toHaveBeenCalledTimes(1)
  await Promise.resolve()
  stop()
  close()
  expect(changed).toHaveBeenCalledTimes(2)
  expect(window.send.mock.calls).toEqual([['db:changeLogs:written'], ['db:changeLogs:written']])
})

test('finished entries of other devices are announced when there are any', () => {
  const arrived = vi.fn()
  const stop = onFinishedEntriesArrived(arrived)
  notifyFinishedEntriesArrived([])
  notifyFinishedEntriesArrived(['a', 'b'])
  stop()
  expect(arrived.mock.calls).toEqual([[['a', 'b']]])
})

test('the change feed is taken in order, each change once, and forgotten a day later', () => {
  getDatabase().transaction(() => {
    for (let count = 0; count < 1200; count++) addRow('threads', {})
  })()
  const taken = [1, 2, 3, 4].map(() => consumeChangeMoments())
  expect(taken.map((changes) => changes.length)).toEqual([500, 500, 200, 0])
  const ids = taken.flat().map(({ id }) => id)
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
