import { expect, test } from 'vitest'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import type { PreparedMaterialization, PreparedMoment } from '#services/analysis/prepared-materialization.ts'
import { getDatabase } from '../db/connection.ts'
import { AnalysisInputChangedError } from './analysis-input-changed.ts'
import { applyAnalysisMaterialization } from './analysis-materialization.ts'
import { findRunningAttemptId, markAnalysesIdle, markAnalysisRunning } from './analysis-status.ts'
import { resetEntryAnalysis } from './entries.ts'
import { softDeleteMoment } from './moments.ts'
import {
  type AnalysisCheckpoint,
  completeAnalysisIfNoMomentWaits,
  readAnalysisCheckpoint,
  saveStagedRelations,
} from './staged-analysis.ts'

useTestJournal()

const CONTENT = '[{"type":"paragraph"}]'
const readRows = (sql: string, ...values: unknown[]) =>
  getDatabase()
    .prepare(sql)
    .raw()
    .all(...values)

const createMoment = (name: string, more: Partial<PreparedMoment> = {}): PreparedMoment => ({
  name,
  summary: `${name}.`,
  content: `${name} it is.`,
  legacyDescription: '[]',
  quotes: [],
  significance: null,
  relatedThreadRefs: [],
  ...more,
})

const createPayload = (
  moments: PreparedMoment[],
  more: Partial<PreparedMaterialization> = {},
): PreparedMaterialization => ({
  newThreads: [],
  curation: { renames: [] },
  moments,
  ...more,
})

/** Adds a finished day and starts its analysis. `extract` stores the moments that the AI has found in its text. */
function startAnalysis(entry_date: string) {
  const entryId = addRow('entries', { entry_date, content: CONTENT, is_finished: true })
  markAnalysisRunning(entryId)
  const attempt = { content: CONTENT, entryDate: entry_date, attemptId: findRunningAttemptId(entryId) ?? '' }
  const extract = (...names: string[]) => {
    applyAnalysisMaterialization(entryId, createPayload(names.map((name) => createMoment(name))), attempt)
    return readAnalysisCheckpoint(entryId) as AnalysisCheckpoint
  }
  return { entryId, attempt, extract }
}

/** Gives all rows another `updated_at`, like a push does a few seconds after every write. */
function renewAllTimestamps() {
  for (const table of ['entries', 'moments', 'threads', 'relations', 'entry_analysis']) {
    getDatabase().exec(`update ${table} set updated_at = '2031-01-01T00:00:00.000Z', sync_status = 'synced'`)
  }
}

const statusOf = (entryId: string) =>
  readRows('select status, version from entry_analysis where entry_id = ? and deleted_at is null', entryId)[0]

test('analyses a day in three stages: moments, new threads, existing threads', () => {
  const { entryId, extract } = startAnalysis('2026-03-01')
  const older = addRow('entries', { entry_date: '2026-02-01', is_finished: true })
  const olderMoment = addRow('moments', { entry_id: older, enrichment_status: 'enriched', content: 'Ana again' })
  const known = addRow('threads', { name: 'Running' })
  const extracted = extract('a letter', 'a run')
  expect(extracted).toMatchObject({ discoveryDone: false, moments: [{ name: 'A letter' }, { name: 'A run' }] })
  const [letterId = '', runId = ''] = extracted.moments.map(({ id }) => id)

  renewAllTimestamps()
  getDatabase()
    .prepare("update moments set content = 'a [letter](https://thread.orvale.invalid/?id=x) it is.' where id = ?")
    .run(letterId)
  const discovery = saveStagedRelations({
    entries: [extracted],
    newThreads: [{ ref: 'N1', name: ' ana', type: 'RELATIONSHIP' }],
    links: [letterId, olderMoment].map((momentId) => ({ momentId, threadRef: 'N1', anchorText: null })),
  })
  const [[ana]] = readRows("select id from threads where name = 'Ana'") as [[string]]
  expect([...(discovery.momentIdsByThread.get(ana) ?? [])]).toEqual([letterId, olderMoment])
  expect(readRows('select enrichment_status, enrichment_scope from moments where id = ?', olderMoment)).toEqual([
    ['not_enriched', 'anchors'],
  ])

  const discovered = readAnalysisCheckpoint(entryId) as AnalysisCheckpoint
  expect(discovered.discoveryDone).toBe(true)
  const linkMoment = (id: string, threadRef?: string) =>
    saveStagedRelations({
      entries: [{ ...discovered, moments: discovered.moments.filter((one) => one.id === id) }],
      links: threadRef ? [{ momentId: id, threadRef, anchorText: null }] : [],
    })
  linkMoment(letterId)
  expect(statusOf(entryId)).toEqual(['running', 1])
  linkMoment(runId, known)
  expect(statusOf(entryId)).toEqual(['done', 7])
  expect(readAnalysisCheckpoint(entryId)).toBeNull()
  expect(readRows('select count(*) from analysis_checkpoints')).toEqual([[0]])
  expect(readRows('select thread_id from relations where moment_id = ?', runId)).toEqual([[known]])
})

test('completes a day without moments at once, and deletes those of an earlier analysis', () => {
  const { entryId, attempt } = startAnalysis('2026-03-01')
  const earlierMoment = addRow('moments', { entry_id: entryId })
  applyAnalysisMaterialization(entryId, createPayload([]), attempt)
  expect(statusOf(entryId)).toEqual(['done', 7])
  expect(readRows('select deleted_at is null from moments where id = ?', earlierMoment)).toEqual([[0]])
})

test.each([
  ['reopened', 'update entries set is_finished = 0'],
  ['rewritten', "update entries set content = '[]'"],
  ['interrupted, for example by locking the journal', "update entry_analysis set status = 'idle'"],
])('stores nothing if the day was %s during the analysis', (_case, change) => {
  const { extract } = startAnalysis('2026-03-01')
  const staged = extract('A letter')
  const readMoments = () => readRows('select id, discovery_status, deleted_at from moments')
  const before = readMoments()
  getDatabase().exec(change)
  expect(() => extract('Another')).toThrow(AnalysisInputChangedError)
  expect(() => saveStagedRelations({ entries: [staged], newThreads: [], links: [] })).toThrow(AnalysisInputChangedError)
  expect(readMoments()).toEqual(before)
})

test('continues the analysis after a restart, even without a checkpoint', () => {
  const { entryId, extract } = startAnalysis('2026-03-01')
  const staged = extract('A letter')
  markAnalysesIdle([entryId])
  expect(readAnalysisCheckpoint(entryId)).toEqual(staged)
  getDatabase().exec('delete from analysis_checkpoints')
  expect(readAnalysisCheckpoint(entryId)).toEqual({ ...staged, readyAt: 0 })
  resetEntryAnalysis(entryId)
  expect(readAnalysisCheckpoint(entryId)).toBeNull()
})

test('does not restore a moment that was deleted during the analysis of its day', () => {
  const { entryId, extract } = startAnalysis('2026-03-01')
  const [letter, run] = extract('A letter', 'A run').moments
  softDeleteMoment(letter?.id ?? '')
  expect(readAnalysisCheckpoint(entryId)?.moments).toEqual([run])
  expect(completeAnalysisIfNoMomentWaits(entryId)).toBe(false)
  softDeleteMoment(run?.id ?? '')
  expect(readAnalysisCheckpoint(entryId)).toBeNull()
  expect(completeAnalysisIfNoMomentWaits(entryId)).toBe(true)
  expect(statusOf(entryId)).toEqual(['done', 7])
})

test('keeps text of the user that looks like a marker for a thread', () => {
  const { entryId, attempt } = startAnalysis('2026-03-01')
  const content = 'Ana, see `[[T1]]` and `[[T2|there]]`.'
  applyAnalysisMaterialization(entryId, createPayload([createMoment('A note', { content })]), attempt)
  expect(readRows('select content from moments')).toEqual([[content]])
})

test('stores a result with threads, renames, older moments and images', () => {
  const { entryId } = startAnalysis('2026-03-01')
  const older = addRow('entries', { entry_date: '2026-02-01', is_finished: true })
  const olderMoment = addRow('moments', { entry_id: older, content: 'Ana again', date: '2026-02-01' })
  const [sea, nameless, twin] = ['Sea', null, 'Sea'].map((name) => addRow('threads', { name }))
  const image = addRow('entry_attachments', { entry_id: entryId, storage_key: 'k' })
  const complete = createPayload(
    [
      createMoment('a swim', {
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
  const newThread = touchedThreadIds.find((id) => ![sea, nameless, twin].includes(id))
  const threadLink = (words: string, id?: string) => `[${words}](https://thread.orvale.invalid/?id=${id})`
  expect(readRows('select content, significance_score from moments order by date')).toEqual([
    [`${threadLink('Ana', newThread)} again`, null],
    [`With ${threadLink('Ana', newThread)} to ${threadLink('the sea', sea)}.`, 0.66],
  ])
  expect(readRows('select content from quotes')).toEqual([['a'], ['b'], ['c']])
  expect(readRows('select name from threads order by name')).toEqual([[null], ['Ana'], ['Lake'], ['Sea']])
  expect(readRows('select thread_id from thread_attachments')).toEqual([[newThread]])
  expect(statusOf(entryId)).toEqual(['done', 7])

  const again = createPayload([], { newThreads: [{ ref: 'N1', name: ' ANA ', type: 'WORK' }] })
  expect(() => applyAnalysisMaterialization(entryId, again)).toThrow('Duplicate final thread name')
})
