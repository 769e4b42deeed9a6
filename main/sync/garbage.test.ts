import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { deleteOrMarkAsDirty, garbageCollectLocal, listSyncedRows } from './garbage.ts'

useTestJournal()

const EPOCH = '2026-03-01T00:00:00.000000+00:00'
const BEFORE = '2026-02-28T00:00:00.000000+00:00'
const getIds = (table: string) => getDatabase().prepare(`select id from ${table} order by id`).pluck().all()

test('removes synced deletions from before the epoch, unless another row refers to them', () => {
  const deletedBefore = { deleted_at: BEFORE }
  const referencedEntry = addRow('entries', { entry_date: '2026-01-01', ...deletedBefore })
  const moment = addRow('moments', { entry_id: referencedEntry })
  const otherEntry = addRow('entries', { entry_date: '2026-01-02', ...deletedBefore })
  const keptThreads = [
    addRow('threads', { ...deletedBefore, sync_status: 'dirty' }),
    addRow('threads', { deleted_at: EPOCH }),
    addRow('threads', {}),
  ]
  addRow('threads', deletedBefore)
  addRow('quotes', { moment_id: moment, ...deletedBefore })
  expect(garbageCollectLocal(EPOCH)).toBe(false)
  expect([getIds('entries'), getIds('moments'), getIds('quotes')]).toEqual([[referencedEntry], [moment], []])
  expect(getIds('entries')).not.toContain(otherEntry)
  expect(getIds('threads')).toEqual(keptThreads.toSorted())
})

test('removes many deletions in several calls', () => {
  for (let count = 0; count < 450; count++) addRow('threads', { deleted_at: BEFORE })
  let callCount = 1
  while (garbageCollectLocal(EPOCH)) callCount++
  expect([callCount, getIds('threads')]).toEqual([3, []])
})

test('deletes old rows that the backend does not have, and pushes recent and referenced ones again', () => {
  const old = { updated_at: BEFORE }
  const oldEntry = addRow('entries', { entry_date: '2026-01-01', ...old })
  const referencedEntry = addRow('entries', { entry_date: '2026-01-02', ...old })
  const recentEntry = addRow('entries', { entry_date: '2026-03-02', updated_at: '2026-03-02T00:00:00.000000+00:00' })
  const dirtyMoment = addRow('moments', { entry_id: referencedEntry, sync_status: 'dirty' })
  const oldMoment = addRow('moments', { entry_id: oldEntry, ...old })
  for (const table of ['moments', 'entries'] as const) {
    deleteOrMarkAsDirty(
      table,
      listSyncedRows(table, null, 10).map(({ id }) => id),
      EPOCH,
    )
  }
  expect([getIds('entries'), getIds('moments')]).toEqual([[referencedEntry, recentEntry].toSorted(), [dirtyMoment]])
  expect(getIds('moments')).not.toContain(oldMoment)
  expect(getDatabase().prepare('select distinct sync_status from entries').pluck().all()).toEqual(['dirty'])
  expect(getDatabase().prepare('select * from unsynced_days').all()).toEqual([])
})
