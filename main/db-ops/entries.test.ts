import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { bundleProgram } from '#dev/bundle-program.ts'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { testDek } from '#dev/test-user.ts'
import { ENTRY_CHANGED } from '#shared/entries.ts'
import { clearDEK } from '../crypto/unlocked-key.ts'
import { closeDatabase, getDatabase, initDatabase, NO_OPEN_JOURNAL } from '../db/connection.ts'
import {
  finishOldestUnfinishedEntries,
  getEntriesImagePreviewsInRange,
  getEntriesMetadataInRange,
  getEntryByDate,
  getEntryById,
  getOldestEntryDate,
  getStaleDraftEntries,
  markEntriesFinished,
  markEntryFinished,
  pickRandomEntryDate,
  resetEntryAnalysis,
  softDeleteEntry,
  upsertEntry,
} from './entries.ts'
import {
  getEntrySchedulingInfo,
  getOutdatedAnalysisRows,
  resetAllAnalysesToDrafts,
  resetOutdatedAnalyses,
} from './entry-analysis.ts'
import { reserveForOtherDevice } from './other-device-reservations.ts'
import { listUnsentQuestions, saveUnsentQuestion } from './unsent-messages.ts'

const DAY = '2026-03-01'
const EARLIER = '2026-01-01T00:00:00.000Z'

useTestJournal()

const toContent = (...texts: string[]) =>
  JSON.stringify(texts.map((text) => ({ type: 'paragraph', content: [{ type: 'text', text, styles: {} }] })))
const countLiveRows = (table: string) =>
  getDatabase().prepare(`select count(*) from ${table} where deleted_at is null`).pluck().get()

test('an empty text creates no entry, and clears the text of an existing one', () => {
  for (const content of ['[]', null, ' ', toContent(), undefined]) {
    expect(upsertEntry({ entry_date: DAY, content })).toBeNull()
  }
  expect(getDatabase().prepare('select count(*) from entries').pluck().get()).toBe(0)

  const first = upsertEntry({ entry_date: DAY, content: toContent('Two words', 'more') })
  expect(first).toMatchObject({ word_count: 3, is_finished: false, sync_status: 'dirty' })
  const again = upsertEntry({ entry_date: DAY })
  expect(again).toMatchObject({ id: first?.id, content: first?.content })
  expect(String(again?.updated_at) > String(first?.updated_at)).toBe(true)
  expect(upsertEntry({ entry_date: DAY, content: '[]' })).toMatchObject({ id: first?.id, content: null, word_count: 0 })
})

test('the text of a finished day cannot be changed', () => {
  const content = toContent('Done')
  const id = String(upsertEntry({ entry_date: DAY, content })?.id)
  markEntryFinished(id)
  const finished = getEntryById(id)
  expect(upsertEntry({ entry_date: DAY, content })).toEqual(finished)
  expect(upsertEntry({ entry_date: DAY })).toEqual(finished)
  expect(() => upsertEntry({ entry_date: DAY, content: toContent('Other') })).toThrow(
    'Reopen this entry before editing it',
  )
  expect(getEntryById(id)).toEqual(finished)
})

test('restores the row of a deleted day that is written again, with the images in its text', () => {
  const image = addRow('entry_attachments', { entry_id: addRow('entries', { entry_date: DAY }), storage_key: 'k' })
  const url = `orvale-attachment:${image}`
  const content = JSON.stringify([{ id: 'b', type: 'image', props: { url, name: 'Sea' } }])
  const id = upsertEntry({ entry_date: DAY, content })?.id as string
  softDeleteEntry(id)
  expect([getEntryByDate(DAY), countLiveRows('entry_attachments')]).toEqual([null, 0])
  expect(upsertEntry({ entry_date: DAY, content: '[]' })).toBeNull()
  expect(upsertEntry({ entry_date: DAY, content })).toMatchObject({ id, is_finished: false, deleted_at: null })
  expect(getEntriesImagePreviewsInRange(DAY, DAY)).toEqual([
    { entry_id: id, entry_date: DAY, images: [{ id: image, name: 'Sea' }] },
  ])

  expect(() => upsertEntry({ entry_date: '2026-03-02', content })).toThrow(
    'Images cannot be copied between journal entries',
  )
  const fromTheWeb = content.replace(url, 'https://example.com/sea.jpg')
  expect(() => upsertEntry({ entry_date: DAY, content: fromTheWeb })).toThrow(
    'Images must be added through the encrypted upload flow',
  )
  expect(countLiveRows('entries')).toBe(1)
})

/** Adds a finished day with one moment for each thread, and with everything else that can belong to a day. */
function addAnalysedDay(entry_date: string, threads: string[]) {
  const entry_id = addRow('entries', { entry_date, content: toContent('Text'), is_finished: true })
  addRow('entry_analysis', { entry_id, status: 'done', version: 1 })
  const attachment_id = addRow('entry_attachments', { entry_id, storage_key: entry_id, analysis_status: 'analyzed' })
  const chat_id = addRow('chats', { entry_id })
  addRow('chat_messages', { chat_id })
  addRow('pinned_items', { item_type: 'entry', entry_date })
  for (const thread_id of threads) {
    const moment_id = addRow('moments', { entry_id, date: entry_date })
    addRow('relations', { entry_id, moment_id, thread_id })
    addRow('quotes', { moment_id })
    addRow('moment_attachments', { moment_id, attachment_id })
    addRow('pinned_items', { item_type: 'moment', moment_id })
  }
  return entry_id
}

const TABLES_OF_A_DAY = [
  'entries',
  'moments',
  'relations',
  'quotes',
  'entry_analysis',
  'entry_attachments',
  'moment_attachments',
  'chats',
  'chat_messages',
  'pinned_items',
  'threads',
]
const counts = () => Object.fromEntries(TABLES_OF_A_DAY.map((table) => [table, countLiveRows(table)]))

test('deletes a day with everything that belongs to it, and with threads that no other day has', () => {
  const [own, shared] = ['Own', 'Shared'].map((name) => addRow('threads', { name, summary: 'What it is' })) as [
    string,
    string,
  ]
  addRow('pinned_items', { item_type: 'thread', thread_id: own })
  addAnalysedDay('2026-03-02', [shared])
  const before = counts()
  const id = addAnalysedDay(DAY, [own, shared])
  for (const draft_id of ['draft-1', 'draft-0', 'draft-1'])
    saveUnsentQuestion({ entry_date: DAY, draft_id, text: 'Half a thought' })
  expect(listUnsentQuestions(DAY).map(({ draft_id }) => draft_id)).toEqual(['draft-1', 'draft-0'])

  const deleted = { relationsDeleted: 2, momentsDeleted: 2, analysisDeleted: 1, threadsDeleted: 1 }
  expect(softDeleteEntry(id)).toEqual({ success: true, ...deleted, entryReflectionsDeleted: 1 })
  expect(counts()).toEqual({ ...before, threads: 1, pinned_items: Number(before.pinned_items) - 1 })
  expect(getDatabase().prepare('select name, summary from threads where deleted_at is null').raw().all()).toEqual([
    ['Shared', null],
  ])
  expect(listUnsentQuestions(DAY)).toEqual([])
  expect(() => softDeleteEntry(id)).toThrow('Entry not found')
})

test('a reopened day keeps its text, images, pin and reflections, but not its analysis', () => {
  const id = addAnalysedDay(DAY, [addRow('threads', {})])
  resetEntryAnalysis(id)
  expect(counts()).toEqual({
    entries: 1,
    entry_attachments: 1,
    chats: 1,
    chat_messages: 1,
    pinned_items: 1,
    moments: 0,
    relations: 0,
    quotes: 0,
    entry_analysis: 0,
    moment_attachments: 0,
    threads: 0,
  })
  expect(getEntryById(id)).toMatchObject({ is_finished: false, content: toContent('Text') })
  expect(getDatabase().prepare('select analysis_status from entry_attachments').pluck().get()).toBe('not_analyzed')
})

test('a deletion that fails leaves everything as it was', () => {
  const id = addAnalysedDay(DAY, [addRow('threads', {})])
  const before = counts()
  getDatabase().exec("create temp trigger broken before update on chats begin select raise(abort, 'broken'); end")
  expect(() => softDeleteEntry(id)).toThrow('broken')
  expect(counts()).toEqual(before)
})

test('deletes outdated analyses, so that their entries can be analysed again', async () => {
  const thread = addRow('threads', {})
  const [first, second] = [addAnalysedDay(DAY, [thread]), addAnalysedDay('2026-03-02', [thread])]
  addRow('entry_analysis', { entry_id: addRow('entries', { entry_date: '2026-03-03' }), status: 'done', version: 1 })
  expect(getEntrySchedulingInfo('2026-03-02')).toMatchObject({ analysisStatus: 'done', pendingCountBefore: 0 })
  reserveForOtherDevice(first) // as after the first sync of a new device
  expect(await resetOutdatedAnalyses()).toMatchObject({
    entryIds: [first, second],
    momentsDeleted: 2,
    threadsDeleted: 1,
  })
  expect(getOutdatedAnalysisRows()).toEqual([])
  expect(getEntrySchedulingInfo('2026-03-02')).toEqual({
    entryId: second,
    isFinished: true,
    analysisStatus: null,
    pendingCountBefore: 1,
  })
  expect((await resetAllAnalysesToDrafts()).entryIds).toHaveLength(3)
  expect(getEntrySchedulingInfo('2026-03-02')).toMatchObject({ isFinished: false, pendingCountBefore: 0 })
})

test('stops a reset when the journal is locked, and keeps the remaining analyses', async () => {
  for (let day = 10; day < 30; day++) addAnalysedDay(`2026-03-${day}`, [])
  const reset = resetOutdatedAnalyses()
  clearDEK()
  await expect(reset).rejects.toThrow(NO_OPEN_JOURNAL)
  expect([countLiveRows('entry_analysis'), getOutdatedAnalysisRows().length]).toEqual([15, 15])
})

test('finishes several days at once, and returns those that could not be finished', () => {
  const [draft, finished] = [false, true].map((is_finished, index) =>
    addRow('entries', { entry_date: `2026-03-0${index + 1}`, is_finished }),
  ) as [string, string]
  expect(markEntriesFinished([finished, draft, 'unknown', draft])).toEqual({
    success: false,
    count: 1,
    finishedEntryIds: [draft],
    conflictIds: [finished, 'unknown'],
  })
  expect(() => markEntriesFinished([draft, ''])).toThrow('Entry ids must be non-empty strings')
  const [late, early] = ['2026-02-03', '2026-02-01'].map((entry_date) => addRow('entries', { entry_date }))
  expect(finishOldestUnfinishedEntries(1)).toEqual({ success: true, count: 1, finishedEntryIds: [early] })
  expect(finishOldestUnfinishedEntries(9)).toEqual({ success: true, count: 1, finishedEntryIds: [late] })
})

test('the lists of days leave out deleted days, and the list of old drafts also recent and finished ones', () => {
  const add = (entry_date: string, row = {}) =>
    addRow('entries', { entry_date, content: '[]', updated_at: EARLIER, is_finished: false, ...row })
  add('2026-01-01', { deleted_at: EARLIER })
  const stale = add('2026-01-02', { word_count: 7 })
  add('2026-01-03', { content: null })
  add('2026-01-04', { updated_at: '2026-01-04T12:00:00.000Z' })
  add('2026-01-05', { is_finished: true })
  expect(getOldestEntryDate()).toBe('2026-01-02')
  expect(getEntriesMetadataInRange('2026-01-01', '2026-01-03')).toEqual([
    expect.objectContaining({ entry_date: '2026-01-03' }),
    { id: stale, entry_date: '2026-01-02', word_count: 7, is_finished: false },
  ])
  expect(getStaleDraftEntries('2026-01-05', '2026-01-04T00:00:00.000Z').map(({ id }) => id)).toEqual([stale])
  getDatabase().exec("update entries set deleted_at = 'x' where entry_date > '2026-01-03'")
  expect([pickRandomEntryDate('2026-01-02'), pickRandomEntryDate('2026-01-03')]).toEqual(['2026-01-03', '2026-01-02'])
})

test('a process that is killed while saving loses no save that it has confirmed', async () => {
  closeDatabase()
  const program = await bundleProgram(join(import.meta.dirname, 'saves.test-program.ts'))
  let saves = 0
  for (let kills = 0; kills < 12; kills++) {
    const child = spawn(process.execPath, [program, testDek().toString('hex'), String(saves)], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    let output = ''
    child.stdout.on('data', (lines) => {
      output += lines
    })
    await vi.waitUntil(() => output.length > 0, { interval: 1 })
    await new Promise((resolve) => setTimeout(resolve, 100 + Math.random() * 400))
    child.kill('SIGKILL')
    await once(child, 'close')

    initDatabase()
    expect(getDatabase().pragma('integrity_check', { simple: true })).toBe('ok')
    const lines = output.trim().split('\n')
    for (const line of lines) {
      const [day = '', text] = line.split(/ (.*)/)
      expect(getEntryByDate(day)?.content).toContain(`"${text}"`)
    }
    closeDatabase()
    saves += lines.length
  }
}, 300_000)

test('refuses a draft that is based on another version than the stored one', () => {
  const first = upsertEntry({ entry_date: DAY, content: toContent('One'), updated_at: null })
  const draft = { entry_date: DAY, content: toContent('Two') }
  for (const updated_at of [null, '2026-01-01T00:00:00.000Z']) {
    expect(() => upsertEntry({ ...draft, updated_at })).toThrow(ENTRY_CHANGED)
  }
  expect(getEntryByDate(DAY)).toEqual(first)
  expect(upsertEntry({ ...draft, updated_at: String(first?.updated_at) })).toMatchObject({ content: draft.content })
  expect(() => markEntryFinished(String(first?.id), first?.updated_at)).toThrow(ENTRY_CHANGED)
  softDeleteEntry(String(first?.id))
  expect(() => upsertEntry({ ...draft, updated_at: String(first?.updated_at) })).toThrow(ENTRY_CHANGED)
  expect(upsertEntry({ ...draft, updated_at: null })).toMatchObject({ id: first?.id })
})
