import { expect, test } from 'vitest'
import type { Tables } from '#db/records/tables.ts'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { getDatabase } from '../db/connection.ts'
import { onSynthesisWorkAvailable } from './chapter-staleness.ts'
import {
  findMoments,
  getAllMoments,
  getMomentDatesByThreadIdInRange,
  getMomentDatesInRange,
  getMomentMonthCounts,
  getMomentsByIdsForGraph,
  getMomentsByThreadIdPage,
} from './moment-lists.ts'
import { backfillMomentSignificance, backfillMomentSignificanceScores } from './moment-significance.ts'
import { getMomentByIdForRead, getMomentsByEntryId, softDeleteMoment } from './moments.ts'
import { getRandomMomentByThreadId, getRandomResurfaceMoment } from './random-moments.ts'
import { getThreadById } from './threads.ts'

const DELETED_AT = '2026-01-01T00:00:00.000Z'

useTestJournal()

const liveIds = (table: keyof Tables) =>
  getDatabase().prepare(`select id from ${table} where deleted_at is null`).pluck().all()

/** Adds a moment and the entry of its day, and links the moment to the thread if there is one. */
function addMoment(moment: Partial<Tables['moments']>, thread_id?: string): string {
  const entry_date = moment.date ?? '2026-01-01'
  const existingEntryId = getDatabase()
    .prepare<[string], string>('select id from entries where entry_date = ?')
    .pluck()
    .get(entry_date)
  const entry_id = existingEntryId ?? addRow('entries', { entry_date })
  const moment_id = addRow('moments', { entry_id, ...moment })
  if (thread_id) addRow('relations', { entry_id, moment_id, thread_id })
  return moment_id
}

test('deletes a moment with everything that belongs to it, and its thread if that has no other moments', () => {
  const [lonely, shared, fresh] = ['Lonely', 'Shared', 'Never linked'].map((name) =>
    addRow('threads', { name, summary: 'A run' }),
  )
  const id = addMoment({ date: '2026-02-01', name: 'A run' }, lonely)
  const entry_id = String(getDatabase().prepare('select id from entries').pluck().get())
  addRow('relations', { entry_id, moment_id: id, thread_id: shared })
  const otherMoment = addMoment({ date: '2026-02-01' }, shared)
  addRow('quotes', { moment_id: id })
  addRow('moment_embeddings', { moment_id: id, status: 'ready', vector: new Uint8Array(4) })
  const attachment_id = addRow('entry_attachments', { entry_id, storage_key: 'a' })
  addRow('moment_attachments', { moment_id: id, attachment_id })
  addRow('thread_attachments', { thread_id: lonely, attachment_id })
  addRow('pinned_items', { item_type: 'moment', moment_id: id })
  addRow('pinned_items', { item_type: 'thread', thread_id: lonely })
  const staleMonths: unknown[] = []
  const unsubscribe = onSynthesisWorkAvailable((periods) => staleMonths.push(...periods))

  expect(softDeleteMoment(id)).toEqual({ relationsDeleted: 2, threadsDeleted: 1 })
  unsubscribe()
  expect(staleMonths).toEqual([{ kind: 'month', key: '2026-02' }])
  expect(getMomentsByEntryId(entry_id).map((moment) => moment.id)).toEqual([otherMoment])
  expect(liveIds('threads').sort()).toEqual([shared, fresh].sort())
  expect(getThreadById(shared ?? '')?.summary).toBeNull()
  for (const table of [
    'quotes',
    'moment_embeddings',
    'moment_attachments',
    'thread_attachments',
    'pinned_items',
  ] as const) {
    expect(liveIds(table), table).toEqual([])
  }
  expect(() => softDeleteMoment(id)).toThrow('Moment not found')
})

test('returns every moment on exactly one page, even if several have the same date', () => {
  const thread = addRow('threads', {})
  for (const date of ['2026-01-01', '2026-01-02', '2026-01-03']) for (let n = 0; n < 7; n++) addMoment({ date }, thread)
  addMoment({ date: '2026-01-04', deleted_at: DELETED_AT }, thread)

  const first = getAllMoments({ threadId: thread })
  expect(first.moments).toHaveLength(20)
  const second = getAllMoments({ threadId: thread, cursor: first.nextCursor })
  expect(second).toMatchObject({ moments: [{ date: '2026-01-01' }], nextCursor: null })
  expect(new Set([...first.moments, ...second.moments].map(({ id }) => id)).size).toBe(21)
  expect(getAllMoments({ limit: 21 }).nextCursor).toBeNull()
  for (const cursor of ['nonsense', '|x', '2026-01-02|']) expect(getAllMoments({ cursor })).toEqual(first)
  expect(getAllMoments({ limit: 1, includeDescription: false }).moments[0]).not.toHaveProperty('summary')

  const page = getMomentsByThreadIdPage(thread, { limit: 5, fromDate: '2026-01-02' })
  expect(page).toMatchObject({ totalCount: 14, moments: { length: 5, 0: { date: '2026-01-03' } } })
  const next = getMomentsByThreadIdPage(thread, { limit: 20, fromDate: '2026-01-02', cursor: page.nextCursor })
  expect(next).toMatchObject({ totalCount: 14, moments: { length: 9 }, nextCursor: null })
  const chronological = { limit: 5, order: 'chronological', cursor: page.nextCursor } as const
  expect(getMomentsByThreadIdPage(thread, chronological).moments[0]).toMatchObject({ date: '2026-01-01' })
})

test('lists moments in both orders, with their number and dates', () => {
  const [first, last, deleted] = [
    addMoment({ date: '2026-01-01', name: 'Evening' }),
    addMoment({ date: '2026-01-02', name: 'Cafe' }),
    addMoment({ date: '2026-01-03', deleted_at: DELETED_AT }),
  ]
  expect(findMoments({ limit: 1 })).toMatchObject({
    moments: [{ id: last }],
    totalCount: 2,
    availableFrom: '2026-01-01',
    availableTo: '2026-01-02',
  })
  expect(findMoments({ order: 'chronological', offset: 1 })).toMatchObject({ moments: [{ id: last }], totalCount: 2 })
  expect(getMomentsByIdsForGraph([last, deleted, 'unknown'])).toEqual([{ id: last, name: 'Cafe', date: '2026-01-02' }])
  expect(getMomentMonthCounts()).toEqual([{ monthKey: '2026-01', count: 2 }])
  expect(getMomentDatesInRange('2026-01-01', '2026-01-03').map(({ id }) => id)).toEqual([last, first])
})

test('returns the significance of each moment for a timeline, and summaries only without a range of dates', () => {
  const thread = addRow('threads', {})
  addMoment({ date: '2026-01-01', significance: 'high', summary: 'A' }, thread)
  addMoment({ date: '2026-01-02', significance: 'high', significance_score: 0.4, summary: 'B' }, thread)
  const listSummariesAndScores = (...range: string[]) =>
    getMomentDatesByThreadIdInRange(thread, ...range).map((moment) => [moment.summary, moment.significance_score])
  expect(listSummariesAndScores().sort()).toEqual([
    ['A', 1],
    ['B', 0.4],
  ])
  expect(listSummariesAndScores('2026-01-02')).toEqual([[null, 0.4]])
})

test('prefers significant moments when it picks one at random, and adds one of its quotes', () => {
  expect(getRandomResurfaceMoment()).toBeNull()
  const thread = addRow('threads', {})
  const insignificant = addMoment({ significance: 'low' }, thread)
  expect(getRandomMomentByThreadId(thread)).toMatchObject({ id: insignificant, quote: null })
  const significant = addMoment({ significance_score: 1 / 3 })
  for (const content of [' ', 'Yes.']) addRow('quotes', { moment_id: significant, content })
  addRow('quotes', { moment_id: significant, content: 'Deleted', deleted_at: DELETED_AT })
  for (let n = 0; n < 8; n++) expect(getRandomResurfaceMoment()).toMatchObject({ id: significant, quote: 'Yes.' })
})

test('gives older moments a category and a score, but not those that are still to be enriched', () => {
  const moments = {
    waiting: addMoment({ significance: null, legacy_importance: 0.9 }),
    enriched: addMoment({ significance: null, legacy_importance: 0.9, enrichment_status: 'enriched' }),
    odd: addMoment({ significance: '0.5' as never, legacy_importance: 0.5 }),
    scored: addMoment({ significance: 'low', significance_score: 0.2 }),
  }
  expect([backfillMomentSignificance(), backfillMomentSignificance()]).toEqual([2, 0])
  expect([backfillMomentSignificanceScores(), backfillMomentSignificanceScores()]).toEqual([2, 0])
  const selectSignificance = getDatabase()
    .prepare('select significance, significance_score from moments where id = ?')
    .raw()
  expect(Object.values(moments).map((id) => selectSignificance.get(id))).toEqual([
    [null, null],
    ['high', 1],
    ['medium', 0.66],
    ['low', 0.2],
  ])
})

test('converts the text of an older moment to Markdown when it is read', async () => {
  const id = addMoment({ description: ' In plain text ', emotion_tags: ['joy'] })
  expect(await getMomentByIdForRead(id)).toMatchObject({ content: 'In plain text', emotion_tags: ['joy'] })
  expect(await getMomentByIdForRead('unknown')).toBeNull()
})
