import { randomUUID } from 'node:crypto'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, onTestFinished, test, vi } from 'vitest'
import { getSyncConfig } from '#config/environment.ts'
import { RELATIONS_AWAITED } from '#db/records/local-state.ts'
import type { SyncedTable } from '#db/records/synced-tables.ts'
import type { Tables } from '#db/records/tables.ts'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { type LocalSyncRecord, type TablePullResult, UNREADABLE_TEXT } from '#services/sync/worker-messages.ts'
import { SYNC_TABLES } from '#shared/sync-tables.ts'
import { recomputeAppState, setDatabaseChecker } from '../app-state/app-state.ts'
import { initUserCache } from '../caches/user-cache.ts'
import { clearDEK } from '../crypto/unlocked-key.ts'
import { getDatabase, isDatabaseInitialized } from '../db/connection.ts'
import { findRunningAttemptId, markAnalysisRunning } from '../db-ops/analysis-status.ts'
import { onFinishedEntriesArrived } from '../db-ops/change-notices.ts'
import {
  getEntryByDate,
  markEntryFinished,
  resetEntryAnalysis,
  softDeleteEntry,
  upsertEntry,
} from '../db-ops/entries.ts'
import { getEntrySchedulingInfo, getPendingAutoAnalysisEntries } from '../db-ops/entry-analysis.ts'
import { softDeleteMoment } from '../db-ops/moments.ts'
import { isUnchangedSince } from '../db-ops/records.ts'
import { updateReflectionPersona } from '../db-ops/reflection-personas.ts'
import { getSettings, upsertSettings } from '../db-ops/settings.ts'
import { readAnalysisCheckpoint } from '../db-ops/staged-analysis.ts'
import { findThreadIdsWithDueProfile } from '../db-ops/thread-profiles.ts'
import { updateThread } from '../db-ops/threads.ts'
import { applyPulledRecords } from './pulled-records.ts'
import { claimDirtyRowsForPush, markSyncedBatch, resetSyncingToDirty, resetToDirtyBatch } from './pushed-rows.ts'
import { initSyncManager, shutdownSyncManager } from './sync-manager.ts'
import { cleanUpAndNotifyAfterPull } from './work-after-pull.ts'

useTestJournal()

const DAY = '2026-03-01'
/** Times as the backend writes them, with microseconds. They are far before and far after the present. */
const LONG_AGO = '2026-01-01T00:00:00.123456+00:00'
const FAR_FUTURE = '2099-01-01T00:00:00.123456+00:00'

const paragraph = (id: string, text: string) => ({
  id,
  type: 'paragraph',
  content: [{ type: 'text', text }],
  children: [],
})
/**
 * Returns the stored text of a day. `createText('a Up. | b Rain.')` has two paragraphs: "Up." with the id "a", and
 * "Rain." with the id "b".
 */
const createText = (paragraphs: string) =>
  JSON.stringify(paragraphs.split(' | ').map((text) => paragraph(text.slice(0, 1), text.slice(2))))
const readSentences = (content: string | null | undefined) =>
  (JSON.parse(content ?? '[]') as ReturnType<typeof paragraph>[]).map(({ content }) => content[0]?.text).join(' | ')

const writeDay = (paragraphs: string) => upsertEntry({ entry_date: DAY, content: createText(paragraphs) })
const pullRow = <Table extends SyncedTable>(table: Table, row: Partial<Tables[Table]>, unreadable?: string[]) =>
  applyPulledRecords(table, [
    { row: { id: randomUUID(), updated_at: FAR_FUTURE, deleted_at: null, ...row }, ...(unreadable && { unreadable }) },
  ])
const pullDay = (paragraphs: string | null, rest: Partial<Tables['entries']> = {}) =>
  pullRow('entries', {
    entry_date: DAY,
    content: paragraphs && createText(paragraphs),
    is_finished: false,
    word_count: 1,
    ...rest,
  })
const completePull = () =>
  cleanUpAndNotifyAfterPull(
    SYNC_TABLES.map(({ name }): TablePullResult => {
      return { table: name, status: 'success', pulled: 0, conflicts: 0, waiting: 0 }
    }),
  )
const findRow = (table: SyncedTable, id: string) => getDatabase().prepare(`select * from ${table} where id = ?`).get(id)
/** Pushes the day as a sync cycle does. `serverUpdatedAt` is the time with which the backend confirms it. */
function pushDay(serverUpdatedAt: string) {
  const [day] = claimDirtyRowsForPush('entries', 100)
  markSyncedBatch('entries', [{ id: day?.id ?? '', serverUpdatedAt }])
  return day?.id ?? ''
}

test.each([
  ['created on two devices', null, 'a Up.', 'b Rain.', ['Up.', 'Rain.']],
  ['extended on two devices', 'a Up.', 'a Up. | b Rain.', 'a Up. | c Sun.', ['Up.', 'Rain.', 'Sun.']],
  [
    'extended on one device and shortened on another',
    'a Up. | b Rain.',
    'a Up. | b Rain. | c Tea.',
    'a Up.',
    ['Up.', 'Tea.'],
  ],
])(
  'keeps every new sentence of a day that was %s, whichever version is later',
  async (_case, common, localText, pulledText, sentences) => {
    for (const updated_at of [LONG_AGO, FAR_FUTURE]) {
      getDatabase().prepare('delete from entries').run()
      if (common) writeDay(common)
      const id = common ? pushDay('2026-02-01T00:00:00.000001+00:00') : randomUUID()
      writeDay(localText)
      await pullDay(pulledText, { id, updated_at })
      const day = getEntryByDate(DAY)
      expect(day).toMatchObject({ id, sync_status: 'dirty', is_finished: false })
      expect(readSentences(day?.content).split(' | ').toSorted()).toEqual(sentences.toSorted())
      expect(Date.parse(day?.updated_at ?? '')).toBeGreaterThan(Date.parse(updated_at))
    }
  },
)

test('recognises its own text when it is pulled, even if the push was not confirmed, and keeps only the later correction', async () => {
  writeDay('a Up.')
  const [claimed] = claimDirtyRowsForPush('entries', 100)
  writeDay('a Down.')
  resetSyncingToDirty() // the next cycle begins
  await pullDay('a Up.', { id: claimed?.id })
  expect(readSentences(getEntryByDate(DAY)?.content)).toBe('Down.')

  pushDay(FAR_FUTURE)
  expect(await pullDay('a Down.', { id: claimed?.id, updated_at: FAR_FUTURE })).toMatchObject({
    applied: 0,
    conflicts: 1,
  })
})

test('keeps a later local change when its own earlier version is pulled, whatever the time of that version', async () => {
  const id = randomUUID()
  const persona = { id, name: 'Friend', instructions: 'Be kind.' }
  addRow('reflection_personas', { ...persona, sync_status: 'dirty' })
  claimDirtyRowsForPush('reflection_personas', 10)
  updateReflectionPersona(id, { name: 'Friend', instructions: 'Be kind, and brief.' })
  resetSyncingToDirty() // the backend's confirmation was lost
  await pullRow('reflection_personas', { ...persona, updated_at: FAR_FUTURE })
  expect(findRow('reflection_personas', id)).toMatchObject({
    instructions: 'Be kind, and brief.',
    sync_status: 'dirty',
  })
  await pullRow('reflection_personas', {
    ...persona,
    instructions: 'From the other device.',
    updated_at: '2099-02-01T00:00:00+00:00',
  })
  expect(findRow('reflection_personas', id)).toMatchObject({
    instructions: 'From the other device.',
    sync_status: 'synced',
  })
})

test('replaces a synced day by any pulled version, even an older one', async () => {
  writeDay('a Up.')
  const id = pushDay(FAR_FUTURE)
  await pullDay('b Rain.', { id, updated_at: LONG_AGO, is_finished: true })
  expect(getEntryByDate(DAY)).toMatchObject({ sync_status: 'synced', updated_at: LONG_AGO, is_finished: true })
  expect(readSentences(getEntryByDate(DAY)?.content)).toBe('Rain.')
})

test('keeps a deleted day deleted, unless text was added on the other device', async () => {
  writeDay('a Up.')
  const id = pushDay(LONG_AGO)
  writeDay('a Up. | b Rain.')
  await pullDay('a Up.', { id, deleted_at: FAR_FUTURE })
  expect(readSentences(getEntryByDate(DAY)?.content)).toBe('Rain.')

  pushDay(FAR_FUTURE)
  softDeleteEntry(id)
  await pullDay('b Rain.', { id, updated_at: '2099-01-02T00:00:00+00:00' })
  expect(getEntryByDate(DAY)).toBeNull()
})

function addChapter() {
  const month = { period_kind: 'month', period_key: DAY.slice(0, 7), content: '' }
  return addRow('syntheses', { ...month, prompt_version: 1, model: '', generated_at: '' })
}

test.each(['this device', 'the other device'])(
  'deletes the moments of a day that was deleted on %s, and marks the chapter as stale',
  async (device) => {
    const isDeletedOnThisDevice = device === 'this device'
    const id = writeDay('a Up.')?.id ?? ''
    pushDay(LONG_AGO)
    if (isDeletedOnThisDevice) softDeleteEntry(id)
    else addRow('moments', { entry_id: id, sync_status: 'dirty' })
    const chapter = addChapter()
    await pullDay('a Up.', isDeletedOnThisDevice ? { id, is_finished: true } : { id, deleted_at: FAR_FUTURE })
    if (isDeletedOnThisDevice) await pullRow('moments', { entry_id: id, date: DAY, name: 'Up' })
    await completePull()
    expect(getEntryByDate(DAY)).toBeNull()
    expect(getDatabase().prepare('select 1 from moments where deleted_at is null').all()).toEqual([])
    expect(findRow('syntheses', chapter)).toMatchObject({ is_stale: 1 })
  },
)

test('keeps a chapter up to date if the other device rewrote it after deleting the day', async () => {
  const id = writeDay('a Up.')?.id ?? ''
  pushDay(LONG_AGO)
  const chapter = addChapter()
  await pullDay('a Up.', { id, deleted_at: FAR_FUTURE })
  await pullRow('syntheses', { id: chapter, is_stale: false })
  await completePull()
  expect(findRow('syntheses', chapter)).toMatchObject({ is_stale: 0 })
})

test('reopens a finished day when a merge changes its text, and notifies the analysis of finished days after the pull', async () => {
  const finished: string[][] = []
  const stop = onFinishedEntriesArrived((ids) => finished.push(ids))
  writeDay('a Up.')
  const id = pushDay(LONG_AGO)
  writeDay('a Up. | b Rain.')
  markEntryFinished(id)
  const moment = addRow('moments', { entry_id: id })
  await pullDay('a Up. | c Sun.', { id, is_finished: true })
  expect(getEntryByDate(DAY)).toMatchObject({ is_finished: false, sync_status: 'dirty' })
  expect(findRow('moments', moment)).toMatchObject({ deleted_at: null })
  await completePull()
  expect(findRow('moments', moment)).toMatchObject({ deleted_at: expect.any(String) })
  expect(finished).toEqual([])

  const entry_id = randomUUID()
  const other = { id: entry_id, entry_date: '2026-03-02', content: createText('a Up.'), is_finished: true }
  const { applied } = await pullRow('entries', other)
  await pullRow('entry_analysis', { entry_id, status: 'idle', version: 1 })
  expect([applied, finished]).toEqual([1, []])
  await completePull()
  expect(finished).toEqual([[entry_id]])
  stop()
})

test('gives a local row the id of its duplicate on the backend, and updates the references to it', async () => {
  const localId = writeDay('a Up.')?.id ?? ''
  const moment_id = addRow('moments', { entry_id: localId })
  const id = randomUUID()
  await pullDay('a Up.', { id })
  expect(findRow('moments', moment_id)).toMatchObject({ entry_id: id, sync_status: 'dirty' })
  expect(findRow('entries', localId)).toBeUndefined()

  const pin = addRow('pinned_items', { item_type: 'moment', moment_id, position: 3, sync_status: 'dirty' })
  await pullRow('pinned_items', { id, item_type: 'moment', moment_id, position: 1, updated_at: LONG_AGO })
  expect([findRow('pinned_items', pin), findRow('pinned_items', id)]).toMatchObject([undefined, { position: 3 }])

  addRow('settings', { first_day_of_week: 'monday', sync_status: 'dirty' })
  await pullRow('settings', { id, first_day_of_week: 'sunday' })
  expect(getDatabase().prepare('select id, first_day_of_week from settings').all()).toEqual([
    { id, first_day_of_week: 'sunday' },
  ])
})

test('keeps the pulled settings when the user of a new device has changed one of them before the first pull', async () => {
  upsertSettings({ first_day_of_week: 'monday' })
  const pulledSettings = { first_day_of_week: 'sunday', spellchecker_languages: '["de"]', display_name: 'Ada' } as const
  await pullRow('settings', { ...pulledSettings, updated_at: LONG_AGO })
  expect(getSettings()).toEqual({ first_day_of_week: 'monday', spellchecker_languages: ['de'], display_name: 'Ada' })
})

test('deletes the local analysis of a day and its moments when another device has started one as well', async () => {
  const entry_id = writeDay('a Up.')?.id ?? ''
  const attempt = addRow('entry_analysis', { entry_id, status: 'running', sync_status: 'dirty' })
  const moment = addRow('moments', { entry_id, sync_status: 'dirty' })
  await pullRow('entry_analysis', { entry_id, status: 'running', version: 1, updated_at: LONG_AGO })
  const deleted = { deleted_at: expect.any(String) }
  expect([findRow('entry_analysis', attempt), findRow('moments', moment)]).toMatchObject([deleted, deleted])
})

test('creates no duplicate moments when a laptop slept during an analysis that another device has taken over', async () => {
  const day = { entry_date: DAY, content: '[]', is_finished: true }
  const entry_id = addRow('entries', day)
  const laptopAnalysis = { entry_id, version: 1, status: 'running' as const }
  await pullRow('entry_analysis', { ...laptopAnalysis, id: randomUUID(), updated_at: LONG_AGO })
  await pullRow('moments', { entry_id, date: DAY, name: 'found first', discovery_status: 'pending' })
  const attempt = findRunningAttemptId(entry_id)
  markAnalysisRunning(entry_id)
  expect(findRunningAttemptId(entry_id)).not.toBe(attempt)
  expect(readAnalysisCheckpoint(entry_id)).toBeNull()

  // Now the laptop wakes up, and gets the response of the AI after all.
  getDatabase().exec('delete from entries')
  addRow('entries', { ...day, id: entry_id })
  const id = addRow('entry_analysis', { ...laptopAnalysis, sync_status: 'synced' })
  const lateMoment = addRow('moments', { entry_id, name: 'found late', sync_status: 'dirty' })
  const thread_id = addRow('threads', { summary: 'Written from the moments that were found late' })
  const earlierMoment = addRow('moments', { entry_id: addRow('entries', {}), name: 'earlier', deleted_at: FAR_FUTURE })
  for (const moment_id of [earlierMoment, lateMoment]) addRow('relations', { entry_id, moment_id, thread_id })
  await pullRow('entry_analysis', { ...laptopAnalysis, id, deleted_at: FAR_FUTURE })
  expect(findRow('threads', thread_id)).toMatchObject({ summary: null, deleted_at: null })
  await pullRow('entry_analysis', { ...laptopAnalysis, status: 'done' })
  await pullRow('moments', { entry_id, date: DAY, name: 'found' })
  expect(getDatabase().prepare('select name from moments where deleted_at is null').pluck().all()).toEqual(['found'])
})

test.each(['not pulled yet', 'pulled while it was running'])(
  'analyses an edited day again when the analysis of its earlier text is pulled afterwards (before the edit: %s)',
  async (analysisBeforeEdit) => {
    const id = writeDay('a Up.')?.id ?? ''
    const analysis = { id: randomUUID(), entry_id: id, version: 1 }
    markEntryFinished(id)
    pushDay(LONG_AGO)
    if (analysisBeforeEdit === 'pulled while it was running') {
      await pullRow('entry_analysis', { ...analysis, status: 'running', updated_at: LONG_AGO })
    }
    resetEntryAnalysis(id)
    writeDay('a Up. | b Rain.')
    markEntryFinished(id)
    await pullRow('entry_analysis', { ...analysis, status: 'done' })
    await pullRow('moments', { entry_id: id, date: DAY, name: 'Up' })
    await completePull()
    expect(getPendingAutoAnalysisEntries()).toEqual([{ entryId: id, entryDate: DAY }])
    expect(getDatabase().prepare('select 1 from moments where deleted_at is null').all()).toEqual([])
  },
)

test('keeps the running analysis of a finished day when its earlier draft is pulled', async () => {
  const id = writeDay('a Up.')?.id ?? ''
  pushDay(LONG_AGO)
  markEntryFinished(id)
  markAnalysisRunning(id)
  const attempt = findRunningAttemptId(id)
  await pullDay('a Up.', { id, updated_at: LONG_AGO })
  await completePull()
  expect(findRunningAttemptId(id)).toBe(attempt)
})

test('keeps the moments of a running analysis when the deletion of an earlier one is pulled again', async () => {
  const entry_id = addRow('entries', { entry_date: DAY, content: '[]', is_finished: true })
  const id = addRow('entry_analysis', { entry_id, deleted_at: LONG_AGO })
  markAnalysisRunning(entry_id)
  const moment = addRow('moments', { entry_id, sync_status: 'dirty' })
  await pullRow('entry_analysis', { id, entry_id, version: 1, deleted_at: FAR_FUTURE })
  expect(findRow('moments', moment)).toMatchObject({ deleted_at: null })
})

test('leaves a day to the device that is analysing it, but not when it pulls its own analysis', async () => {
  const reservedId = addRow('entries', { entry_date: '2026-03-01', content: '[]', is_finished: true })
  const ownId = addRow('entries', { entry_date: '2026-03-02', content: '[]', is_finished: true })
  const attempt = addRow('entry_analysis', { entry_id: ownId, status: 'running', sync_status: 'dirty' })
  const getPendingIds = () => getPendingAutoAnalysisEntries().map(({ entryId }) => entryId)
  const analysis = { id: randomUUID(), version: 1 }
  await pullRow('entry_analysis', { ...analysis, entry_id: reservedId, status: 'running' })
  await pullRow('entry_analysis', { id: attempt, entry_id: ownId, status: 'running', version: 1 })
  expect(getPendingIds()).toEqual([ownId])
  await pullRow('entry_analysis', { ...analysis, entry_id: reservedId, status: 'idle', updated_at: LONG_AGO })
  expect(getPendingIds()).toEqual([reservedId, ownId])

  await pullRow('entry_analysis', { ...analysis, entry_id: reservedId, status: 'done' })
  resetEntryAnalysis(reservedId)
  markEntryFinished(reservedId)
  expect(getPendingIds(), 'finished again on this device').toEqual([reservedId, ownId])
})

test('leaves a day to the device on which it was finished, but only for a while', async () => {
  const getPendingIds = () => getPendingAutoAnalysisEntries().map(({ entryId }) => entryId)
  const id = randomUUID()
  await pullDay('a Up.', { id, is_finished: true })
  expect(getPendingIds(), 'before its analysis has been pulled').toEqual([])
  const analysis = { id: randomUUID(), entry_id: id, version: 1 }
  await pullRow('entry_analysis', { ...analysis, status: 'done' })
  await pullRow('entry_analysis', { ...analysis, status: 'done', updated_at: LONG_AGO, deleted_at: LONG_AGO })
  expect(getPendingIds(), 'finished again on the other device').toEqual([])

  getDatabase().exec('update left_to_others set until = until - 300')
  expect(getPendingIds(), 'when the other device has not analysed it in time').toEqual([id])
})

test('keeps a rename of a thread if two devices have analysed the same day', async () => {
  const entry_id = addRow('entries', { is_finished: true })
  addRow('entry_analysis', { entry_id })
  const thread_id = addRow('threads', { name: 'Sailing', updated_at: LONG_AGO })
  for (const entry of [entry_id, addRow('entries', { entry_date: '2026-01-05' })]) {
    addRow('relations', { entry_id: entry, thread_id, moment_id: addRow('moments', { entry_id: entry }) })
  }
  const renamedAt = new Date(Date.now() - 60_000).toISOString()
  await pullRow('entry_analysis', { entry_id, version: 1, status: 'done' })
  await pullRow('threads', { id: thread_id, name: 'Boats', updated_at: renamedAt })
  expect(findRow('threads', thread_id)).toMatchObject({ name: 'Boats', deleted_at: null })
})

test('writes no new thread profile because of a push', () => {
  const entry_id = addRow('entries', { is_finished: true })
  const moment_id = addRow('moments', { entry_id })
  const thread_id = addRow('threads', { name: 'Sailing', summary: 'By boat', sync_status: 'dirty' })
  const relation = addRow('relations', { entry_id, moment_id, thread_id, sync_status: 'dirty' })
  const push = () => {
    for (const [table, id] of [
      ['threads', thread_id],
      ['relations', relation],
    ] as const) {
      claimDirtyRowsForPush(table, 10)
      markSyncedBatch(table, [{ id, serverUpdatedAt: new Date(Date.now() + 1000).toISOString() }])
    }
    return findThreadIdsWithDueProfile().length
  }
  expect(push()).toBe(1)
  updateThread(thread_id, { summary: 'By boat, and in the rain' })
  expect(push()).toBe(0)
})

test('prefers an embedding that has a vector, whether it is the local or the pulled one', async () => {
  const entry_id = addRow('entries', {})
  const vector = new Uint8Array(3072)
  const [withLocalVector, withPulledVector] = [addRow('moments', { entry_id }), addRow('moments', { entry_id })]
  const ready = addRow('moment_embeddings', { moment_id: withLocalVector, status: 'ready', vector })
  addRow('moment_embeddings', { moment_id: withPulledVector, status: 'stale', sync_status: 'dirty' })
  const common = { model: 'test-model', dimensions: 768 }
  await pullRow('moment_embeddings', {
    ...common,
    id: ready,
    moment_id: withLocalVector,
    status: 'stale',
    vector: null,
  })
  await pullRow('moment_embeddings', {
    ...common,
    moment_id: withPulledVector,
    status: 'ready',
    vector,
    updated_at: LONG_AGO,
  })
  const rows = getDatabase().prepare('select moment_id, status, sync_status from moment_embeddings').all()
  expect(rows).toEqual([
    { moment_id: withLocalVector, status: 'ready', sync_status: 'dirty' },
    { moment_id: withPulledVector, status: 'ready', sync_status: 'synced' },
  ])
})

test('deletes the embedding of a deleted moment, even if it is pulled again', async () => {
  const moment_id = addRow('moments', { entry_id: addRow('entries', {}) })
  const vector = new Uint8Array(3072)
  const id = addRow('moment_embeddings', { moment_id, status: 'ready', vector })
  softDeleteMoment(moment_id)
  await pullRow('moment_embeddings', {
    id,
    moment_id,
    model: 'm',
    dimensions: 768,
    status: 'ready',
    vector,
    updated_at: LONG_AGO,
  })
  expect(findRow('moment_embeddings', id)).toMatchObject({ deleted_at: expect.any(String), sync_status: 'dirty' })
})

test('stores a relation only after its thread, and remembers until then that relations are missing', async () => {
  const entry_id = addRow('entries', {})
  const [moment_id, thread_id, id] = [addRow('moments', { entry_id }), randomUUID(), randomUUID()]
  const relation = { id, entry_id, moment_id, thread_id }
  expect(await pullRow('relations', relation)).toMatchObject({
    waiting: [id],
    missing: [{ table: 'threads', id: thread_id }],
  })
  await pullRow('threads', { id: thread_id, name: 'Sailing' })
  const findAwaitedMark = () =>
    getDatabase().prepare('select 1 from sync_state where table_name = ?').get(RELATIONS_AWAITED)
  expect(findAwaitedMark()).toBeDefined()
  expect(await pullRow('relations', relation)).toMatchObject({ applied: 1 })
  await completePull()
  expect(findAwaitedMark()).toBeUndefined()
})

test('deletes a thread without moments only after all relations have been pulled', async () => {
  const addThreadWithMoment = (name: string) => {
    const [thread_id, entry_id] = [addRow('threads', { name }), addRow('entries', { entry_date: name })]
    const moment_id = addRow('moments', { entry_id })
    addRow('relations', { entry_id, moment_id, thread_id })
    return { thread_id, entry_id, moment_id }
  }
  const [continued, orphaned] = [addThreadWithMoment('continued'), addThreadWithMoment('orphaned')]
  await pullRow('threads', { name: 'pulled' }) // then the connection was lost
  for (const { moment_id } of [continued, orphaned]) softDeleteMoment(moment_id)
  const getThreadNames = () =>
    getDatabase().prepare('select name from threads where deleted_at is null order by name').pluck().all()
  expect(getThreadNames()).toEqual(['continued', 'orphaned', 'pulled'])

  const { entry_id, thread_id } = continued
  await pullRow('relations', { entry_id, thread_id, moment_id: addRow('moments', { entry_id }) })
  await completePull()
  expect(getThreadNames()).toEqual(['continued', 'pulled'])
})

test.each(['threads', 'moments'] as const)(
  'deletes the relations of %s that another device has deleted',
  async (table) => {
    const entry_id = addRow('entries', { entry_date: DAY })
    const ids = { moments: addRow('moments', { entry_id }), threads: addRow('threads', { name: 'Piano' }) }
    const relation = addRow('relations', { entry_id, moment_id: ids.moments, thread_id: ids.threads })
    await pullRow(table, { id: ids[table], deleted_at: FAR_FUTURE })
    expect(findRow('relations', relation)).toMatchObject({ deleted_at: FAR_FUTURE, sync_status: 'dirty' })
  },
)

test('stores pulled rows without waiting for the disk, but waits for the disk when the user saves in between', async () => {
  const row = { updated_at: FAR_FUTURE, deleted_at: null, type: null, summary: null }
  const page = Array.from({ length: 2000 }, () => ({ row: { ...row, id: randomUUID(), name: 'Sailing' } }))
  const journal = getDatabase()
  const isWaitingForDisk = () => journal.pragma('synchronous', { simple: true }) === 2
  const transactionsWaitingForDisk: boolean[] = []
  const { transaction } = journal
  vi.spyOn(journal, 'transaction').mockImplementation((work) =>
    transaction.call(journal, () => {
      transactionsWaitingForDisk.push(isWaitingForDisk())
      return work()
    }),
  )
  const applied = applyPulledRecords('threads', page)
  expect(isWaitingForDisk()).toBe(true)
  await applied
  expect(transactionsWaitingForDisk.length).toBeGreaterThan(1)
  expect(transactionsWaitingForDisk).not.toContain(true)
})

test('keeps the local text when the pulled one is unreadable, and never overwrites unreadable fields on the backend', async () => {
  writeDay('a Up.')
  const id = pushDay(LONG_AGO)
  const unreadable = { id, entry_date: DAY, content: UNREADABLE_TEXT, is_finished: true, word_count: 0 }
  await pullRow('entries', unreadable, ['content'])
  expect(getEntryByDate(DAY)).toMatchObject({ content: createText('a Up.'), sync_status: 'dirty' })

  const thread = randomUUID()
  await pullRow('threads', { id: thread, name: null, summary: 'By boat' }, ['name'])
  const setDirty = getDatabase().prepare(`update threads set sync_status = 'dirty', summary = null where id = ?`)
  setDirty.run(thread)
  expect(claimDirtyRowsForPush('threads', 10)).toEqual([expect.not.objectContaining({ name: null })])
  getDatabase().prepare(`update threads set name = 'Boats', sync_status = 'dirty' where id = ?`).run(thread)
  resetSyncingToDirty()
  expect(claimDirtyRowsForPush('threads', 10)).toMatchObject([{ name: 'Boats', summary: null }])

  resetSyncingToDirty()
  await pullRow('threads', { id: thread, name: null, summary: null, updated_at: LONG_AGO }, ['name', 'summary'])
  expect(claimDirtyRowsForPush('threads', 10)).toEqual([expect.not.objectContaining({ summary: null })])
})

test('does not analyse a day whose text it can not decrypt', async () => {
  await pullRow('entries', { entry_date: DAY, content: UNREADABLE_TEXT, is_finished: true, word_count: 1 }, ['content'])
  expect(getPendingAutoAnalysisEntries()).toEqual([])
  expect(getEntrySchedulingInfo(DAY).entryId).toBeNull()
})

test('does not count a push as a change of a day, although the day gets a new time', () => {
  const first = writeDay('a Up.')?.updated_at ?? ''
  const [claimed] = claimDirtyRowsForPush('entries', 100)
  const id = claimed?.id ?? ''
  const second = writeDay('a Up. | b Rain.')?.updated_at ?? ''
  markSyncedBatch('entries', [{ id, serverUpdatedAt: FAR_FUTURE }])
  expect(getEntryByDate(DAY)).toMatchObject({ sync_status: 'dirty', updated_at: '2099-01-01T00:00:00.124Z' })
  expect([first, second].map((time) => isUnchangedSince('entries', id, time))).toEqual([false, true])

  pushDay('2099-02-01T00:00:00.000001+00:00')
  expect(getEntryByDate(DAY)?.sync_status).toBe('synced')
  expect(isUnchangedSince('entries', id, second)).toBe(true)
})

test('pushes text that was written during a push afterwards, and does not mark it as synced before', () => {
  writeDay('a Up.')
  const [{ id = '' } = {}] = claimDirtyRowsForPush('entries', 100)
  writeDay('a Up. | b Rain.')
  expect(claimDirtyRowsForPush('entries', 100)).toEqual([]) // another batch of the same cycle
  markSyncedBatch('entries', [{ id, serverUpdatedAt: LONG_AGO }])
  expect(getEntryByDate(DAY)?.sync_status).toBe('dirty')
  expect(claimDirtyRowsForPush('entries', 100)).toMatchObject([{ content: createText('a Up. | b Rain.') }])
})

test('after locking, no unconfirmed row is in memory, but a later local change still wins', async () => {
  const id = addRow('threads', { name: 'Ana', sync_status: 'dirty' })
  const claimThread = () => {
    const [thread] = claimDirtyRowsForPush('threads', 1) as [LocalSyncRecord]
    return { pushed: new WeakRef(thread), pulled: { ...thread, updated_at: FAR_FUTURE } }
  }
  const { pushed, pulled } = claimThread()
  updateThread(id, { name: 'Anna' })
  initUserCache()
  setDatabaseChecker(isDatabaseInitialized)
  recomputeAppState()
  initSyncManager(getSyncConfig())
  onTestFinished(shutdownSyncManager)
  clearDEK()
  setFlagsFromString('--expose-gc')
  const collectGarbage = runInNewContext('gc')
  await vi.waitFor(() => {
    collectGarbage()
    const isInMemory = pushed.deref() !== undefined
    expect(isInMemory).toBe(false)
  })
  resetSyncingToDirty() // the backend's confirmation was lost
  await pullRow('threads', pulled)
  expect(findRow('threads', id)).toMatchObject({ name: 'Anna', sync_status: 'dirty' })
})

test('marks rows as dirty again that could not be pushed, but not the confirmed ones', () => {
  const ids = ['2026-03-01', '2026-03-02'].map((entry_date) => addRow('entries', { entry_date, sync_status: 'dirty' }))
  expect(claimDirtyRowsForPush('entries', 10)).toHaveLength(2)
  expect(claimDirtyRowsForPush('entries', 10)).toEqual([])
  markSyncedBatch('entries', [{ id: ids[0] ?? '', serverUpdatedAt: FAR_FUTURE }])
  resetToDirtyBatch('entries', ids)
  expect(claimDirtyRowsForPush('entries', 10).map(({ id }) => id)).toEqual(ids.slice(1))
})
