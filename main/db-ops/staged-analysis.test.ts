import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import type { PreparedMaterialization, PreparedMoment } from '#services/analysis/prepared-materialization.ts'
import { getDatabase } from '../db/connection.ts'
import { AnalysisInputChangedError } from './analysis-input-changed.ts'
import { applyAnalysisMaterialization } from './analysis-materialization.ts'
import { findRunningAttempt, markAnalysesIdle, markAnalysisRunning } from './analysis-status.ts'
import { resetEntryAnalysis } from './entries.ts'
import { softDeleteMoment } from './moments.ts'
import {
  type AnalysisCheckpoint,
  completeWhenNothingWaits,
  readAnalysisCheckpoint,
  saveStagedRelations,
} from './staged-analysis.ts'

useTestJournal()

const CONTENT = '[{"type":"paragraph"}]'
const rows = (sql: string, ...values: unknown[]) =>
  getDatabase()
    .prepare(sql)
    .raw()
    .all(...values)

const moment = (name: string, more: Partial<PreparedMoment> = {}): PreparedMoment => ({
  name,
  summary: `${name}.`,
  content: `${name} it is.`,
  legacyDescription: '[]',
  quotes: [],
  significance: null,
  relatedThreadRefs: [],
  ...more,
})

const payload = (moments: PreparedMoment[], more: Partial<PreparedMaterialization> = {}): PreparedMaterialization => ({
  newThreads: [],
  curation: { renames: [] },
  moments,
  ...more,
})

/** A finished day whose analysis is under way, and what its extraction hands over. */
function beginDay(entry_date: string) {
  const entryId = addRow('entries', { entry_date, content: CONTENT, is_finished: true })
  markAnalysisRunning(entryId)
  const attempt = { content: CONTENT, entryDate: entry_date, attemptId: findRunningAttempt(entryId) ?? '' }
  const extract = (...names: string[]) => {
    applyAnalysisMaterialization(entryId, payload(names.map((name) => moment(name))), attempt)
    return readAnalysisCheckpoint(entryId) as AnalysisCheckpoint
  }
  return { entryId, attempt, extract }
}

/** As a push does a few seconds after every write. */
function renewAllTimes() {
  for (const table of ['entries', 'moments', 'threads', 'relations', 'entry_analysis']) {
    getDatabase().exec(`update ${table} set updated_at = '2031-01-01T00:00:00.000Z', sync_status = 'synced'`)
  }
}

const statusOf = (entryId: string) =>
  rows('select status, version from entry_analysis where entry_id = ? and deleted_at is null', entryId)[0]

test('a day goes from its text to moments, to new threads, to known threads', () => {
  const { entryId, extract } = beginDay('2026-03-01')
  const older = addRow('entries', { entry_date: '2026-02-01', is_finished: true })
  const olderMoment = addRow('moments', { entry_id: older, enrichment_status: 'enriched', content: 'Ana again' })
  const known = addRow('threads', { name: 'Running' })
  const found = extract('a letter', 'a run')
  expect(found).toMatchObject({ discoveryDone: false, moments: [{ name: 'A letter' }, { name: 'A run' }] })
  const [letter = '', run = ''] = found.moments.map(({ id }) => id)

  renewAllTimes()
  getDatabase()
    .prepare("update moments set content = 'a [letter](https://thread.orvale.invalid/?id=x) it is.' where id = ?")
    .run(letter)
  const discovery = saveStagedRelations({
    entries: [found],
    newThreads: [{ ref: 'N1', name: ' ana', type: 'RELATIONSHIP' }],
    links: [letter, olderMoment].map((momentId) => ({ momentId, threadRef: 'N1', anchorText: null })),
  })
  const [[ana]] = rows("select id from threads where name = 'Ana'") as [[string]]
  expect([...(discovery.momentIdsByThread.get(ana) ?? [])]).toEqual([letter, olderMoment])
  expect(rows('select enrichment_status, enrichment_scope from moments where id = ?', olderMoment)).toEqual([
    ['not_enriched', 'anchors'],
  ])

  const discovered = readAnalysisCheckpoint(entryId) as AnalysisCheckpoint
  expect(discovered.discoveryDone).toBe(true)
  const link = (id: string, threadRef?: string) =>
    saveStagedRelations({
      entries: [{ ...discovered, moments: discovered.moments.filter((one) => one.id === id) }],
      links: threadRef ? [{ momentId: id, threadRef, anchorText: null }] : [],
    })
  link(letter)
  expect(statusOf(entryId)).toEqual(['running', 1])
  link(run, known)
  expect(statusOf(entryId)).toEqual(['done', 7])
  expect(readAnalysisCheckpoint(entryId)).toBeNull()
  expect(rows('select count(*) from analysis_checkpoints')).toEqual([[0]])
  expect(rows('select thread_id from relations where moment_id = ?', run)).toEqual([[known]])
})

test('a day without moments is done at once, and loses those of an earlier analysis', () => {
  const { entryId, attempt } = beginDay('2026-03-01')
  const before = addRow('moments', { entry_id: entryId })
  applyAnalysisMaterialization(entryId, payload([]), attempt)
  expect(statusOf(entryId)).toEqual(['done', 7])
  expect(rows('select deleted_at is null from moments where id = ?', before)).toEqual([[0]])
})

test.each([
  ['reopened', 'update entries set is_finished = 0'],
  ['rewritten', "update entries set content = '[]'"],
  ['interrupted, by locking the journal say', "update entry_analysis set status = 'idle'"],
])('nothing is stored of a day that was %s meanwhile', (_case, change) => {
  const { extract } = beginDay('2026-03-01')
  const staged = extract('A letter')
  const written = () => rows('select id, discovery_status, deleted_at from moments')
  const before = written()
  getDatabase().exec(change)
  expect(() => extract('Another')).toThrow(AnalysisInputChangedError)
  expect(() => saveStagedRelations({ entries: [staged], newThreads: [], links: [] })).toThrow(AnalysisInputChangedError)
  expect(written()).toEqual(before)
})

test('what waited before the program ended goes on, also without its checkpoint', () => {
  const { entryId, extract } = beginDay('2026-03-01')
  const staged = extract('A letter')
  markAnalysesIdle([entryId])
  expect(readAnalysisCheckpoint(entryId)).toEqual(staged)
  getDatabase().exec('delete from analysis_checkpoints')
  expect(readAnalysisCheckpoint(entryId)).toEqual({ ...staged, readyAt: 0 })
  resetEntryAnalysis(entryId)
  expect(readAnalysisCheckpoint(entryId)).toBeNull()
})

test('a moment that is deleted while its day is analysed does not come back', () => {
  const { entryId, extract } = beginDay('2026-03-01')
  const [letter, run] = extract('A letter', 'A run').moments
  softDeleteMoment(letter?.id ?? '')
  expect(readAnalysisCheckpoint(entryId)?.moments).toEqual([run])
  expect(completeWhenNothingWaits(entryId)).toBe(false)
  softDeleteMoment(run?.id ?? '')
  expect(readAnalysisCheckpoint(entryId)).toBeNull()
  expect(completeWhenNothingWaits(entryId)).toBe(true)
  expect(statusOf(entryId)).toEqual(['done', 7])
})

test('signs that the writer typed are no markers', () => {
  const { entryId, attempt } = beginDay('2026-03-01')
  const content = 'Ana, see `[[T1]]` and `[[T2|there]]`.'
  applyAnalysisMaterialization(entryId, payload([moment('A note', { content })]), attempt)
  expect(rows('select content from moments')).toEqual([[content]])
})

test('a payload with threads, renames, older moments and images is written as a whole', () => {
  const { entryId } = beginDay('2026-03-01')
  const older = addRow('entries', { entry_date: '2026-02-01', is_finished: true })
  const olderMoment = addRow('moments', { entry_id: older, content: 'Ana again', date: '2026-02-01' })
  const [sea, nameless, twin] = ['Sea', null, 'Sea'].map((name) => addRow('threads', { name }))
  const image = addRow('entry_attachments', { entry_id: entryId, storage_key: 'k' })
  const complete = payload(
    [
      moment('a swim', {
        content: 'With [[T1|Ana]] to [[T2|the sea]].',
        relatedThreadRefs: ['N1', sea ?? ''],
        quotes: ['a', 'a', ' ', 'b', 'c', 'd'],
        significance: 'medium',
      }),
    ],
    {
      newThreads: [{ ref: 'N1', name: 'ana', type: 'RELATIONSHIP' }],
      curation: { renames: [{ threadId: twin ?? '', name: 'lake' }] },
      historicalRelations: [{ momentId: olderMoment, threadRef: 'N1', anchorText: 'Ana' }],
      attachmentAssignments: [{ attachmentId: image, momentIndex: 0, threadRefs: ['N1'] }],
    },
  )
  const { touchedThreadIds } = applyAnalysisMaterialization(entryId, complete)
  const ana = touchedThreadIds.find((id) => ![sea, nameless, twin].includes(id))
  const thread = (words: string, id?: string) => `[${words}](https://thread.orvale.invalid/?id=${id})`
  expect(rows('select content, significance_score from moments order by date')).toEqual([
    [`${thread('Ana', ana)} again`, null],
    [`With ${thread('Ana', ana)} to ${thread('the sea', sea)}.`, 0.66],
  ])
  expect(rows('select content from quotes')).toEqual([['a'], ['b'], ['c']])
  expect(rows('select name from threads order by name')).toEqual([[null], ['Ana'], ['Lake'], ['Sea']])
  expect(rows('select thread_id from thread_attachments')).toEqual([[ana]])
  expect(statusOf(entryId)).toEqual(['done', 7])

  const again = payload([], { newThreads: [{ ref: 'N1', name: ' ANA ', type: 'WORK' }] })
  expect(() => applyAnalysisMaterialization(entryId, again)).toThrow('Duplicate final thread name')
})
