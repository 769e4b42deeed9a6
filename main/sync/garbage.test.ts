import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { db } from '../db/connection.ts'
import { garbageCollectLocal, listSyncedRows, settleMissingRows } from './garbage.ts'

useTestJournal()

const EPOCH = '2026-03-01T00:00:00.000000+00:00'
const BEFORE = '2026-02-28T00:00:00.000000+00:00'
const idsOf = (table: string) => db().prepare(`select id from ${table} order by id`).pluck().all()

test('old deletions go once everyone knows them, but take along nothing that lives', () => {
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
  expect([idsOf('entries'), idsOf('moments'), idsOf('quotes')]).toEqual([[entry_id], [living], []])
  expect(idsOf('entries')).not.toContain(alone)
  expect(idsOf('threads')).toEqual(kept.toSorted())
})

test('a great heap of deletions goes in small steps', () => {
  for (let count = 0; count < 450; count++) addRow('threads', { deleted_at: BEFORE })
  let steps = 1
  while (garbageCollectLocal(EPOCH)) steps++
  expect([steps, idsOf('threads')]).toEqual([3, []])
})

test('of the rows that the backend lacks, old ones go, and young ones and those still needed are pushed again', () => {
  const old = { updated_at: BEFORE }
  const forgotten = addRow('entries', { entry_date: '2026-01-01', ...old })
  const needed = addRow('entries', { entry_date: '2026-01-02', ...old })
  const young = addRow('entries', { entry_date: '2026-03-02', updated_at: '2026-03-02T00:00:00.000000+00:00' })
  const written = addRow('moments', { entry_id: needed, sync_status: 'dirty' })
  const forgottenToo = addRow('moments', { entry_id: forgotten, ...old })
  for (const table of ['moments', 'entries'] as const) {
    settleMissingRows(
      table,
      listSyncedRows(table, null, 10).map(({ id }) => id),
      EPOCH,
    )
  }
  expect([idsOf('entries'), idsOf('moments')]).toEqual([[needed, young].toSorted(), [written]])
  expect(idsOf('moments')).not.toContain(forgottenToo)
  expect(db().prepare('select distinct sync_status from entries').pluck().all()).toEqual(['dirty'])
  expect(db().prepare('select * from unsynced_days').all()).toEqual([])
})
