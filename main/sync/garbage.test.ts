import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { garbageCollectLocal, listSyncedRows, resolveMissingRows } from './garbage.ts'

useTestJournal()

const EPOCH = '2026-03-01T00:00:00.000000+00:00'
const BEFORE = '2026-02-28T00:00:00.000000+00:00'
const getIds = (table: string) => getDatabase().prepare(`select id from ${table} order by id`).pluck().all()

test('removes synced deletions from before the epoch, unless another row refers to them', () => {
  const gone = { deleted_at: BEFORE }
  const entry_id = addRow('entries', { entry_date: '2026-01-01', ...gone })
  const living = addRow('moments', { entry_id })
  const alone = addRow('entries', { entry_date: '2026-01-02', ...gone })
  const kept = [
    addRow('threads', { ...gone, sync_status: 'dirty' }),
    addRow('threads', { deleted_at: EPOCH }),
    addRow('threads', {}),
  ]
  addRow('threads', gone)
  addRow('quotes', { moment_id: living, ...gone })
  expect(garbageCollectLocal(EPOCH)).toBe(false)
  expect([getIds('entries'), getIds('moments'), getIds('quotes')]).toEqual([[entry_id], [living], []])
  expect(getIds('entries')).not.toContain(alone)
  expect(getIds('threads')).toEqual(kept.toSorted())
})

test('removes many deletions in several calls', () => {
  for (let count = 0; count < 450; count++) addRow('threads', { deleted_at: BEFORE })
  let steps = 1
  while (garbageCollectLocal(EPOCH)) steps++
  expect([steps, getIds('threads')]).toEqual([3, []])
})

test('removes old rows that the backend lacks, and pushes recent and referenced ones again', () => {
  const old = { updated_at: BEFORE }
  const forgotten = addRow('entries', { entry_date: '2026-01-01', ...old })
  const needed = addRow('entries', { entry_date: '2026-01-02', ...old })
  const young = addRow('entries', { entry_date: '2026-03-02', updated_at: '2026-03-02T00:00:00.000000+00:00' })
  const written = addRow('moments', { entry_id: needed, sync_status: 'dirty' })
  const forgottenToo = addRow('moments', { entry_id: forgotten, ...old })
  for (const table of ['moments', 'entries'] as const) {
    resolveMissingRows(
      table,
      listSyncedRows(table, null, 10).map(({ id }) => id),
      EPOCH,
    )
  }
  expect([getIds('entries'), getIds('moments')]).toEqual([[needed, young].toSorted(), [written]])
  expect(getIds('moments')).not.toContain(forgottenToo)
  expect(getDatabase().prepare('select distinct sync_status from entries').pluck().all()).toEqual(['dirty'])
  expect(getDatabase().prepare('select * from unsynced_days').all()).toEqual([])
})
