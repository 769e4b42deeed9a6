import { expect, test } from 'vitest'
import { RELATIONS_AWAITED } from '#db/records/local-state.ts'
import type { ThreadRow } from '#db/records/memory.ts'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { onSynthesisWorkAvailable } from './chapter-staleness.ts'
import { deleteUnsyncedMoments } from './entry-analysis.ts'
import { findThreads, getThreadBrowseRows, getThreadsByIdsForGraph } from './thread-lists.ts'
import { deleteOrphanedThreads, getAllThreads, getThreadDetailById, softDeleteThread, updateThread } from './threads.ts'

const DELETED_AT = '2026-01-01T00:00:00.000Z'
const NOW = '2026-03-03T00:00:00.000Z'

useTestJournal()

/** Adds a thread with a moment on each of these days, and returns its id. */
function addThread(thread: Partial<ThreadRow>, days: string[] = [], moment: object = {}) {
  const thread_id = addRow('threads', thread)
  for (const date of days) linkMoment(thread_id, addMoment(date, moment))
  return thread_id
}

function addMoment(date: string, moment: object = {}): string {
  const existingEntryId = getDatabase()
    .prepare<[string], string>('select id from entries where entry_date = ?')
    .pluck()
    .get(date)
  return addRow('moments', { entry_id: existingEntryId ?? addRow('entries', { entry_date: date }), date, ...moment })
}

function linkMoment(thread_id: string, moment_id: string) {
  const entry_id = getDatabase()
    .prepare<[string], string>('select entry_id from moments where id = ?')
    .pluck()
    .get(moment_id)
  addRow('relations', { thread_id, moment_id, entry_id })
}

test('deletes a thread but not its moments, and queues these to update their links', () => {
  const id = addThread({ name: 'Running' }, ['2026-02-01', '2026-02-02'], { enrichment_status: 'enriched' })
  const attachment_id = addRow('entry_attachments', {
    entry_id: String(getDatabase().prepare('select id from entries').pluck().get()),
    storage_key: 'a',
  })
  addRow('thread_attachments', { thread_id: id, attachment_id })
  addRow('pinned_items', { item_type: 'thread', thread_id: id })
  const staleMonths: unknown[] = []
  const unsubscribe = onSynthesisWorkAvailable((periods) => staleMonths.push(...periods))

  expect(softDeleteThread(id)).toEqual({ relationsDeleted: 2 })
  unsubscribe()
  expect(staleMonths).toEqual([{ kind: 'month', key: '2026-02' }])
  expect(() => softDeleteThread(id)).toThrow('Thread not found')
  expect(getThreadDetailById(id)).toBeNull()
  const readRows = (sql: string) => getDatabase().prepare(sql).raw().all()
  expect(readRows('select enrichment_scope, deleted_at from moments')).toEqual(Array(2).fill(['anchors', null]))
  for (const table of ['thread_attachments', 'pinned_items']) {
    expect(readRows(`select 1 from ${table} where deleted_at is null`), table).toEqual([])
  }
})

test.each([
  ['deletes the given threads and those that were never synced', false, ['changed', 'given', 'unsynced']],
  ['deletes nothing while relations are still being pulled', true, []],
])('if threads have no relations, %s', (_case, isPulling, swept) => {
  const given = addThread({ name: 'given' })
  // This thread has an unsynced change, because deleting its relations has cleared its summary.
  const changed = addThread({ name: 'changed', sync_status: 'dirty' })
  addThread({ name: 'unsynced', sync_status: 'dirty' })
  addThread({ name: 'pulled' })
  const linked = addThread({ name: 'linked', sync_status: 'dirty' }, ['2026-02-01'], { deleted_at: DELETED_AT })
  if (isPulling) addRow('sync_state', { table_name: RELATIONS_AWAITED })
  expect(deleteOrphanedThreads([given, changed, linked], NOW)).toBe(swept.length)
  const names = getDatabase().prepare('select name from threads where deleted_at = ? order by name').pluck().all(NOW)
  expect(names).toEqual(swept)
})

test('returns the five most significant moments of a thread in chronological order', () => {
  const id = addThread({ summary: 'A summary' }, ['2026-01-01', '2026-01-09'], { significance: 'low' })
  const scores = { '2026-01-02': 0.8, '2026-01-03': 0.9, '2026-01-04': null, '2026-01-05': 0.8, '2026-01-06': 0.7 }
  for (const [date, significance_score] of Object.entries(scores)) {
    linkMoment(id, addMoment(date, { significance: 'high', significance_score }))
  }
  linkMoment(id, addMoment('2026-01-07', { significance: 'medium', significance_score: 1 }))
  linkMoment(id, addMoment('2026-01-08', { significance: 'high', significance_score: 1, deleted_at: DELETED_AT }))
  const detail = getThreadDetailById(id)
  expect(detail).toMatchObject({
    description: 'A summary',
    firstMomentDate: '2026-01-01',
    lastMomentDate: '2026-01-09',
  })
  expect(detail?.keyMoments.map(({ date }) => date)).toEqual(Object.keys(scores))
})

test('counts each moment once, and the moments of each week until today', () => {
  const now = new Date(2026, 11, 31, 23, 30)
  const days = ['2026-12-31', '2026-12-25', '2026-12-24', '2026-01-02', '2026-01-01']
  const id = addThread({ name: 'Running' }, days)
  linkMoment(id, String(getDatabase().prepare("select id from moments where date = '2026-12-31'").pluck().get()))
  const quiet = addThread({ name: 'Quiet' })
  const [thread, other] = getThreadBrowseRows(now).sort((a, b) => b.relation_count - a.relation_count)
  expect(thread).toMatchObject({ id, relation_count: 5, latest_mention_at: '2026-12-31' })
  expect(thread?.activity).toMatchObject({ fromDate: '2026-01-02', toDate: '2026-12-31' })
  expect(thread?.activity.weeklyCounts).toEqual([1, ...Array(49).fill(0), 1, 2])
  expect(other).toMatchObject({ id: quiet, relation_count: 0, latest_mention_at: null })
  expect(other?.activity.weeklyCounts).toEqual(Array(52).fill(0))
})

test('finds threads by name, then by mention, with the types taking turns', () => {
  const firstDays = (count: number) => Array.from({ length: count }, (_, day) => `2026-01-0${day + 1}`)
  addThread({ name: 'Work A', type: 'WORK' }, firstDays(9))
  addThread({ name: 'Work B', type: 'WORK' }, firstDays(5))
  addThread({ name: 'Health A', type: 'HEALTH', summary: 'Less work, 100% rest' }, firstDays(3))
  addThread({ name: ' work ', type: 'HEALTH' }, firstDays(1))
  addThread({ name: 'Gone', deleted_at: DELETED_AT })
  const findNames = (query?: string, limit?: number) => findThreads({ query, limit }).map(({ name }) => name)
  expect(findNames()).toEqual(['Work A', 'Health A', 'Work B', ' work '])
  expect(findNames(' WORK ')).toEqual([' work '])
  expect(findNames('wor')).toEqual(['Work A', 'Health A', 'Work B', ' work '])
  expect(findNames('0%')).toEqual(['Health A'])
  expect(findNames('_')).toEqual([])
  expect(findNames('', 0)).toEqual(['Work A'])
})

test('changes only the given fields of a thread', () => {
  const id = addThread({ name: 'Running', type: 'HEALTH', summary: 'A summary', updated_at: DELETED_AT })
  expect(updateThread(id, { name: 'Slow running', summary: null })).toMatchObject({
    name: 'Slow running',
    type: 'HEALTH',
    summary: null,
    sync_status: 'dirty',
  })
  expect(updateThread('unknown', {})).toBeUndefined()
  addThread({ type: 'WORK', updated_at: DELETED_AT })
  expect(getAllThreads().map(({ type }) => type)).toEqual(['HEALTH', 'WORK'])
  expect(getAllThreads({ type: 'WORK', limit: 1 })).toHaveLength(1)
  expect(getThreadsByIdsForGraph([id])).toEqual([{ id, name: 'Slow running', type: 'HEALTH', summary: null }])
})

test('a pull that deletes moments does not make their thread newer than a rename on another device', () => {
  const updated_at = '2026-01-01T00:00:00.000Z'
  const id = addThread({ name: 'Running', summary: 'A run', updated_at }, ['2026-02-01', '2026-02-02'])
  const entryId = getDatabase()
    .prepare<[], string>("select id from entries where entry_date = '2026-02-01'")
    .pluck()
    .get()
  getDatabase().prepare("update moments set sync_status = 'dirty'").run()

  deleteUnsyncedMoments(String(entryId), NOW)

  const thread = getDatabase().prepare('select * from threads where id = ?').get(id)
  expect(thread).toMatchObject({ summary: null, sync_status: 'dirty', updated_at, deleted_at: null })
})
