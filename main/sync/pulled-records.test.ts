import { randomUUID } from 'node:crypto'
import { expect, test, vi } from 'vitest'
import { RELATIONS_AWAITED } from '#db/records/local-state.ts'
import type { SyncedTable } from '#db/records/synced-tables.ts'
import type { Tables } from '#db/records/tables.ts'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { type TablePullResult, UNREADABLE_TEXT } from '#services/sync/worker-messages.ts'
import { SYNC_TABLES } from '#shared/sync-tables.ts'
import { db } from '../db/connection.ts'
import { findRunningAttempt, markAnalysisRunning } from '../db-ops/analysis-status.ts'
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
import { findDueThreadProfiles } from '../db-ops/thread-profiles.ts'
import { updateThread } from '../db-ops/threads.ts'
import { finishPull } from './pull-progress.ts'
import { applyPulledRecords } from './pulled-records.ts'
import { claimDirtyRowsForPush, markSyncedBatch, resetSyncingToDirty, resetToDirtyBatch } from './pushed-rows.ts'

useTestJournal()

const DAY = '2026-03-01'
/** The backend's times, with its microseconds, far behind and far ahead of this clock. */
const LONG_AGO = '2026-01-01T00:00:00.123456+00:00'
const SOON = '2099-01-01T00:00:00.123456+00:00'

const paragraph = (id: string, text: string) => ({
  id,
  type: 'paragraph',
  content: [{ type: 'text', text }],
  children: [],
})
/** "a Up. | b Rain." */
const textOf = (lines: string) =>
  JSON.stringify(lines.split(' | ').map((line) => paragraph(line.slice(0, 1), line.slice(2))))
const shown = (content: string | null | undefined) =>
  (JSON.parse(content ?? '[]') as ReturnType<typeof paragraph>[]).map(({ content }) => content[0]?.text).join(' | ')

const write = (lines: string) => upsertEntry({ entry_date: DAY, content: textOf(lines) })
const pull = <Table extends SyncedTable>(table: Table, row: Partial<Tables[Table]>, unreadable?: string[]) =>
  applyPulledRecords(table, [
    { row: { id: randomUUID(), updated_at: SOON, deleted_at: null, ...row }, ...(unreadable && { unreadable }) },
  ])
const pullDay = (lines: string | null, rest: Partial<Tables['entries']> = {}) =>
  pull('entries', { entry_date: DAY, content: lines && textOf(lines), is_finished: false, word_count: 1, ...rest })
const finishWholePull = () =>
  finishPull(
    SYNC_TABLES.map(({ name }): TablePullResult => {
      return { table: name, status: 'success', pulled: 0, conflicts: 0, waiting: 0 }
    }),
  )
const rowOf = (table: SyncedTable, id: string) => db().prepare(`select * from ${table} where id = ?`).get(id)
/** As if a cycle had pushed the day, and the backend had given it this time. */
function push(serverUpdatedAt: string) {
  const [day] = claimDirtyRowsForPush('entries', 100)
  markSyncedBatch('entries', [{ id: day?.id ?? '', serverUpdatedAt }])
  return day?.id ?? ''
}

test.each([
  ['two days begun apart', null, 'a Up.', 'b Rain.', ['Up.', 'Rain.']],
  ['written on here and there', 'a Up.', 'a Up. | b Rain.', 'a Up. | c Sun.', ['Up.', 'Rain.', 'Sun.']],
  ['taken out there, written on here', 'a Up. | b Rain.', 'a Up. | b Rain. | c Tea.', 'a Up.', ['Up.', 'Tea.']],
])('a day that was %s keeps every sentence, whoever was later', async (_case, common, mine, theirs, sentences) => {
  for (const updated_at of [LONG_AGO, SOON]) {
    db().prepare('delete from entries').run()
    if (common) write(common)
    const id = common ? push('2026-02-01T00:00:00.000001+00:00') : randomUUID()
    write(mine)
    await pullDay(theirs, { id, updated_at })
    const day = getEntryByDate(DAY)
    expect(day).toMatchObject({ id, sync_status: 'dirty', is_finished: false })
    expect(shown(day?.content).split(' | ').toSorted()).toEqual(sentences.toSorted())
    expect(Date.parse(day?.updated_at ?? '')).toBeGreaterThan(Date.parse(updated_at))
  }
})

test('what this device sent comes back as no news, confirmed or not, and a correction since then stands alone', async () => {
  write('a Up.')
  const [claimed] = claimDirtyRowsForPush('entries', 100)
  write('a Down.')
  resetSyncingToDirty() // the next cycle begins
  await pullDay('a Up.', { id: claimed?.id })
  expect(shown(getEntryByDate(DAY)?.content)).toBe('Down.')

  push(SOON)
  expect(await pullDay('a Down.', { id: claimed?.id, updated_at: SOON })).toMatchObject({ applied: 0, conflicts: 1 })
})

test('an earlier version that comes back unconfirmed replaces no later one of this device, whatever its time', async () => {
  const id = randomUUID()
  const persona = { id, name: 'Friend', instructions: 'Be kind.' }
  addRow('reflection_personas', { ...persona, sync_status: 'dirty' })
  claimDirtyRowsForPush('reflection_personas', 10)
  updateReflectionPersona(id, { name: 'Friend', instructions: 'Be kind, and brief.' })
  resetSyncingToDirty() // the answer was lost
  await pull('reflection_personas', { ...persona, updated_at: SOON })
  expect(rowOf('reflection_personas', id)).toMatchObject({ instructions: 'Be kind, and brief.', sync_status: 'dirty' })
  await pull('reflection_personas', {
    ...persona,
    instructions: 'From elsewhere.',
    updated_at: '2099-02-01T00:00:00+00:00',
  })
  expect(rowOf('reflection_personas', id)).toMatchObject({ instructions: 'From elsewhere.', sync_status: 'synced' })
})

test('a day that is synced gives way to any other version, whatever its time', async () => {
  write('a Up.')
  const id = push(SOON)
  await pullDay('b Rain.', { id, updated_at: LONG_AGO, is_finished: true })
  expect(getEntryByDate(DAY)).toMatchObject({ sync_status: 'synced', updated_at: LONG_AGO, is_finished: true })
  expect(shown(getEntryByDate(DAY)?.content)).toBe('Rain.')
})

test('a deleted day stays deleted unless somebody wrote on', async () => {
  write('a Up.')
  const id = push(LONG_AGO)
  write('a Up. | b Rain.')
  await pullDay('a Up.', { id, deleted_at: SOON })
  expect(shown(getEntryByDate(DAY)?.content)).toBe('Rain.')

  push(SOON)
  softDeleteEntry(id)
  await pullDay('b Rain.', { id, updated_at: '2099-01-02T00:00:00+00:00' })
  expect(getEntryByDate(DAY)).toBeNull()
})

function addChapter() {
  const month = { period_kind: 'month', period_key: DAY.slice(0, 7), content: '' }
  return addRow('syntheses', { ...month, prompt_version: 1, model: '', generated_at: '' })
}

test.each(['here', 'elsewhere'])(
  'a day that was deleted %s leaves neither moments that the other device had found, nor a chapter that tells of them',
  async (where) => {
    const id = write('a Up.')?.id ?? ''
    push(LONG_AGO)
    if (where === 'here') softDeleteEntry(id)
    else addRow('moments', { entry_id: id, sync_status: 'dirty' })
    const chapter = addChapter()
    await pullDay('a Up.', where === 'here' ? { id, is_finished: true } : { id, deleted_at: SOON })
    if (where === 'here') await pull('moments', { entry_id: id, date: DAY, name: 'Up' })
    await finishWholePull()
    expect(getEntryByDate(DAY)).toBeNull()
    expect(db().prepare('select 1 from moments where deleted_at is null').all()).toEqual([])
    expect(rowOf('syntheses', chapter)).toMatchObject({ is_stale: 1 })
  },
)

test('a chapter that was told anew where a day was deleted is not told once more here', async () => {
  const id = write('a Up.')?.id ?? ''
  push(LONG_AGO)
  const chapter = addChapter()
  await pullDay('a Up.', { id, deleted_at: SOON })
  await pull('syntheses', { id: chapter, is_stale: false })
  await finishWholePull()
  expect(rowOf('syntheses', chapter)).toMatchObject({ is_stale: 0 })
})

test('a day stays finished only with the text that was finished', async () => {
  const finished: string[][] = []
  const stop = onFinishedEntriesArrived((ids) => finished.push(ids))
  write('a Up.')
  const id = push(LONG_AGO)
  write('a Up. | b Rain.')
  markEntryFinished(id)
  const moment = addRow('moments', { entry_id: id })
  await pullDay('a Up. | c Sun.', { id, is_finished: true })
  expect(getEntryByDate(DAY)).toMatchObject({ is_finished: false, sync_status: 'dirty' })
  expect(rowOf('moments', moment)).toMatchObject({ deleted_at: null })
  await finishWholePull()
  expect(rowOf('moments', moment)).toMatchObject({ deleted_at: expect.any(String) })
  expect(finished).toEqual([])

  const entry_id = randomUUID()
  const other = { id: entry_id, entry_date: '2026-03-02', content: textOf('a Up.'), is_finished: true }
  const { applied } = await pull('entries', other)
  await pull('entry_analysis', { entry_id, status: 'idle', version: 1 })
  expect([applied, finished]).toEqual([1, []])
  await finishWholePull()
  expect(finished).toEqual([[entry_id]])
  stop()
})

test('the row here takes the id of its double there, with all that refers to it', async () => {
  const mine = write('a Up.')?.id ?? ''
  const moment_id = addRow('moments', { entry_id: mine })
  const id = randomUUID()
  await pullDay('a Up.', { id })
  expect(rowOf('moments', moment_id)).toMatchObject({ entry_id: id, sync_status: 'dirty' })
  expect(rowOf('entries', mine)).toBeUndefined()

  const pin = addRow('pinned_items', { item_type: 'moment', moment_id, position: 3, sync_status: 'dirty' })
  await pull('pinned_items', { id, item_type: 'moment', moment_id, position: 1, updated_at: LONG_AGO })
  expect([rowOf('pinned_items', pin), rowOf('pinned_items', id)]).toMatchObject([undefined, { position: 3 }])

  addRow('settings', { first_day_of_week: 'monday', sync_status: 'dirty' })
  await pull('settings', { id, first_day_of_week: 'sunday' })
  expect(db().prepare('select id, first_day_of_week from settings').all()).toEqual([
    { id, first_day_of_week: 'sunday' },
  ])
})

test('a setting that is changed on a new device before the others have come takes none of them away', async () => {
  upsertSettings({ first_day_of_week: 'monday' })
  const elsewhere = { first_day_of_week: 'sunday', spellchecker_languages: '["de"]', display_name: 'Ada' } as const
  await pull('settings', { ...elsewhere, updated_at: LONG_AGO })
  expect(getSettings()).toEqual({ first_day_of_week: 'monday', spellchecker_languages: ['de'], display_name: 'Ada' })
})

test('of two attempts to analyse a day, the one that the backend knows stays, and nothing that the other found', async () => {
  const entry_id = write('a Up.')?.id ?? ''
  const attempt = addRow('entry_analysis', { entry_id, status: 'running', sync_status: 'dirty' })
  const moment = addRow('moments', { entry_id, sync_status: 'dirty' })
  await pull('entry_analysis', { entry_id, status: 'running', version: 1, updated_at: LONG_AGO })
  const gone = { deleted_at: expect.any(String) }
  expect([rowOf('entry_analysis', attempt), rowOf('moments', moment)]).toMatchObject([gone, gone])
})

test('a laptop that was shut while it analysed a day does not double the moments of whoever took over', async () => {
  const day = { entry_date: DAY, content: '[]', is_finished: true }
  const entry_id = addRow('entries', day)
  const shut = { entry_id, version: 1, status: 'running' as const }
  await pull('entry_analysis', { ...shut, id: randomUUID(), updated_at: LONG_AGO })
  await pull('moments', { entry_id, date: DAY, name: 'found first', discovery_status: 'pending' })
  const attempt = findRunningAttempt(entry_id)
  markAnalysisRunning(entry_id)
  expect(findRunningAttempt(entry_id)).not.toBe(attempt)
  expect(readAnalysisCheckpoint(entry_id)).toBeNull()

  // And now the laptop, whose model has still answered.
  db().exec('delete from entries')
  addRow('entries', { ...day, id: entry_id })
  const id = addRow('entry_analysis', { ...shut, sync_status: 'synced' })
  const late = addRow('moments', { entry_id, name: 'found late', sync_status: 'dirty' })
  const thread_id = addRow('threads', { summary: 'Told of what was found late' })
  const earlier = addRow('moments', { entry_id: addRow('entries', {}), name: 'earlier', deleted_at: SOON })
  for (const moment_id of [earlier, late]) addRow('relations', { entry_id, moment_id, thread_id })
  await pull('entry_analysis', { ...shut, id, deleted_at: SOON })
  expect(rowOf('threads', thread_id)).toMatchObject({ summary: null, deleted_at: null })
  await pull('entry_analysis', { ...shut, status: 'done' })
  await pull('moments', { entry_id, date: DAY, name: 'found' })
  expect(db().prepare('select name from moments where deleted_at is null').pluck().all()).toEqual(['found'])
})

test.each(['unknown', 'known to have begun'])(
  'a day that was written on here is analysed anew, though the analysis of its former text, %s, arrives late',
  async (isKnown) => {
    const id = write('a Up.')?.id ?? ''
    const analysis = { id: randomUUID(), entry_id: id, version: 1 }
    markEntryFinished(id)
    push(LONG_AGO)
    if (isKnown !== 'unknown') await pull('entry_analysis', { ...analysis, status: 'running', updated_at: LONG_AGO })
    resetEntryAnalysis(id)
    write('a Up. | b Rain.')
    markEntryFinished(id)
    await pull('entry_analysis', { ...analysis, status: 'done' })
    await pull('moments', { entry_id: id, date: DAY, name: 'Up' })
    await finishWholePull()
    expect(getPendingAutoAnalysisEntries()).toEqual([{ entryId: id, entryDate: DAY }])
    expect(db().prepare('select 1 from moments where deleted_at is null').all()).toEqual([])
  },
)

test('a day whose draft comes back from the backend after "Finish" keeps the analysis that has begun', async () => {
  const id = write('a Up.')?.id ?? ''
  push(LONG_AGO)
  markEntryFinished(id)
  markAnalysisRunning(id)
  const attempt = findRunningAttempt(id)
  await pullDay('a Up.', { id, updated_at: LONG_AGO })
  await finishWholePull()
  expect(findRunningAttempt(id)).toBe(attempt)
})

test('the end of an earlier attempt, told again, takes nothing from the one that runs', async () => {
  const entry_id = addRow('entries', { entry_date: DAY, content: '[]', is_finished: true })
  const id = addRow('entry_analysis', { entry_id, deleted_at: LONG_AGO })
  markAnalysisRunning(entry_id)
  const moment = addRow('moments', { entry_id, sync_status: 'dirty' })
  await pull('entry_analysis', { id, entry_id, version: 1, deleted_at: SOON })
  expect(rowOf('moments', moment)).toMatchObject({ deleted_at: null })
})

test('a day that another device analyses is left to it, but not one that comes back from here', async () => {
  const theirs = addRow('entries', { entry_date: '2026-03-01', content: '[]', is_finished: true })
  const ours = addRow('entries', { entry_date: '2026-03-02', content: '[]', is_finished: true })
  const attempt = addRow('entry_analysis', { entry_id: ours, status: 'running', sync_status: 'dirty' })
  const waiting = () => getPendingAutoAnalysisEntries().map(({ entryId }) => entryId)
  const analysis = { id: randomUUID(), version: 1 }
  await pull('entry_analysis', { ...analysis, entry_id: theirs, status: 'running' })
  await pull('entry_analysis', { id: attempt, entry_id: ours, status: 'running', version: 1 })
  expect(waiting()).toEqual([ours])
  await pull('entry_analysis', { ...analysis, entry_id: theirs, status: 'idle', updated_at: LONG_AGO })
  expect(waiting()).toEqual([theirs, ours])

  await pull('entry_analysis', { ...analysis, entry_id: theirs, status: 'done' })
  resetEntryAnalysis(theirs)
  markEntryFinished(theirs)
  expect(waiting(), 'finished anew, here').toEqual([theirs, ours])
})

test('a day that was finished elsewhere is left to whoever did it, for a while', async () => {
  const waiting = () => getPendingAutoAnalysisEntries().map(({ entryId }) => entryId)
  const id = randomUUID()
  await pullDay('a Up.', { id, is_finished: true })
  expect(waiting(), 'before the row that says who analyses it').toEqual([])
  const analysis = { id: randomUUID(), entry_id: id, version: 1 }
  await pull('entry_analysis', { ...analysis, status: 'done' })
  await pull('entry_analysis', { ...analysis, status: 'done', updated_at: LONG_AGO, deleted_at: LONG_AGO })
  expect(waiting(), 'finished anew').toEqual([])

  db().exec('update left_to_others set until = until - 300')
  expect(waiting(), 'by a laptop that was shut').toEqual([id])
})

test('no thread needs a new profile because it was pushed', () => {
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
    return findDueThreadProfiles().length
  }
  expect(push()).toBe(1)
  updateThread(thread_id, { summary: 'By boat, and in the rain' })
  expect(push()).toBe(0)
})

test('a vector beats a placeholder, here and there', async () => {
  const entry_id = addRow('entries', {})
  const vector = new Uint8Array(3072)
  const [here, there] = [addRow('moments', { entry_id }), addRow('moments', { entry_id })]
  const ready = addRow('moment_embeddings', { moment_id: here, status: 'ready', vector })
  addRow('moment_embeddings', { moment_id: there, status: 'stale', sync_status: 'dirty' })
  const common = { model: 'test-model', dimensions: 768 }
  await pull('moment_embeddings', { ...common, id: ready, moment_id: here, status: 'stale', vector: null })
  await pull('moment_embeddings', { ...common, moment_id: there, status: 'ready', vector, updated_at: LONG_AGO })
  const rows = db().prepare('select moment_id, status, sync_status from moment_embeddings').all()
  expect(rows).toEqual([
    { moment_id: here, status: 'ready', sync_status: 'dirty' },
    { moment_id: there, status: 'ready', sync_status: 'synced' },
  ])
})

test('the vector of a moment that was deleted since its push goes, though the next pull brings it once more', async () => {
  const moment_id = addRow('moments', { entry_id: addRow('entries', {}) })
  const vector = new Uint8Array(3072)
  const id = addRow('moment_embeddings', { moment_id, status: 'ready', vector })
  softDeleteMoment(moment_id)
  await pull('moment_embeddings', {
    id,
    moment_id,
    model: 'm',
    dimensions: 768,
    status: 'ready',
    vector,
    updated_at: LONG_AGO,
  })
  expect(rowOf('moment_embeddings', id)).toMatchObject({ deleted_at: expect.any(String), sync_status: 'dirty' })
})

test('a child that comes before its parent waits, and its threads are not swept meanwhile', async () => {
  const entry_id = addRow('entries', {})
  const [moment_id, thread_id, id] = [addRow('moments', { entry_id }), randomUUID(), randomUUID()]
  const relation = { id, entry_id, moment_id, thread_id }
  expect(await pull('relations', relation)).toMatchObject({
    waiting: [id],
    missing: [{ table: 'threads', id: thread_id }],
  })
  await pull('threads', { id: thread_id, name: 'Sailing' })
  const awaited = () => db().prepare('select 1 from sync_state where table_name = ?').get(RELATIONS_AWAITED)
  expect(awaited()).toBeDefined()
  expect(await pull('relations', relation)).toMatchObject({ applied: 1 })
  await finishWholePull()
  expect(awaited()).toBeUndefined()
})

test('a thread that loses its last moment while others may still come goes once it is known to have none', async () => {
  const thread = (name: string) => {
    const [thread_id, entry_id] = [addRow('threads', { name }), addRow('entries', { entry_date: name })]
    const moment_id = addRow('moments', { entry_id })
    addRow('relations', { entry_id, moment_id, thread_id })
    return { thread_id, entry_id, moment_id }
  }
  const [told, lost] = [thread('told on'), thread('lost')]
  await pull('threads', { name: 'made elsewhere' }) // and then the line broke
  for (const { moment_id } of [told, lost]) softDeleteMoment(moment_id)
  const names = () => db().prepare('select name from threads where deleted_at is null order by name').pluck().all()
  expect(names()).toEqual(['lost', 'made elsewhere', 'told on'])

  const { entry_id, thread_id } = told
  await pull('relations', { entry_id, thread_id, moment_id: addRow('moments', { entry_id }) })
  await finishWholePull()
  expect(names()).toEqual(['made elsewhere', 'told on'])
})

test.each(['threads', 'moments'] as const)(
  'one of the %s that was deleted elsewhere takes along what leads to it here',
  async (table) => {
    const entry_id = addRow('entries', { entry_date: DAY })
    const ids = { moments: addRow('moments', { entry_id }), threads: addRow('threads', { name: 'Piano' }) }
    const relation = addRow('relations', { entry_id, moment_id: ids.moments, thread_id: ids.threads })
    await pull(table, { id: ids[table], deleted_at: SOON })
    expect(rowOf('relations', relation)).toMatchObject({ deleted_at: SOON, sync_status: 'dirty' })
  },
)

test('no turn of a long page waits for the disk, but what the user saves in between does', async () => {
  const row = { updated_at: SOON, deleted_at: null, type: null, summary: null }
  const page = Array.from({ length: 2000 }, () => ({ row: { ...row, id: randomUUID(), name: 'Sailing' } }))
  const journal = db()
  const isWaitingForDisk = () => journal.pragma('synchronous', { simple: true }) === 2
  const turns: boolean[] = []
  const { transaction } = journal
  vi.spyOn(journal, 'transaction').mockImplementation((work) =>
    transaction.call(journal, () => {
      turns.push(isWaitingForDisk())
      return work()
    }),
  )
  const applied = applyPulledRecords('threads', page)
  expect(isWaitingForDisk()).toBe(true)
  await applied
  expect(turns.length).toBeGreaterThan(1)
  expect(turns).not.toContain(true)
})

test('what this device can not read it keeps if it had it, and never pushes over', async () => {
  write('a Up.')
  const id = push(LONG_AGO)
  const unreadable = { id, entry_date: DAY, content: UNREADABLE_TEXT, is_finished: true, word_count: 0 }
  await pull('entries', unreadable, ['content'])
  expect(getEntryByDate(DAY)).toMatchObject({ content: textOf('a Up.'), sync_status: 'dirty' })

  const thread = randomUUID()
  await pull('threads', { id: thread, name: null, summary: 'By boat' }, ['name'])
  const setDirty = db().prepare(`update threads set sync_status = 'dirty', summary = null where id = ?`)
  setDirty.run(thread)
  expect(claimDirtyRowsForPush('threads', 10)).toEqual([expect.not.objectContaining({ name: null })])
  db().prepare(`update threads set name = 'Boats', sync_status = 'dirty' where id = ?`).run(thread)
  resetSyncingToDirty()
  expect(claimDirtyRowsForPush('threads', 10)).toMatchObject([{ name: 'Boats', summary: null }])

  resetSyncingToDirty()
  await pull('threads', { id: thread, name: null, summary: null, updated_at: LONG_AGO }, ['name', 'summary'])
  expect(claimDirtyRowsForPush('threads', 10)).toEqual([expect.not.objectContaining({ summary: null })])
})

test('a day that this device can not read is analysed by one that can', async () => {
  await pull('entries', { entry_date: DAY, content: UNREADABLE_TEXT, is_finished: true, word_count: 1 }, ['content'])
  expect(getPendingAutoAnalysisEntries()).toEqual([])
  expect(getEntrySchedulingInfo(DAY).entryId).toBeNull()
})

test('a push gives a day another time, which is no change for the page that shows it', () => {
  const first = write('a Up.')?.updated_at ?? ''
  const [claimed] = claimDirtyRowsForPush('entries', 100)
  const id = claimed?.id ?? ''
  const second = write('a Up. | b Rain.')?.updated_at ?? ''
  markSyncedBatch('entries', [{ id, serverUpdatedAt: SOON }])
  expect(getEntryByDate(DAY)).toMatchObject({ sync_status: 'dirty', updated_at: '2099-01-01T00:00:00.124Z' })
  expect([first, second].map((time) => isUnchangedSince('entries', id, time))).toEqual([false, true])

  push('2099-02-01T00:00:00.000001+00:00')
  expect(getEntryByDate(DAY)?.sync_status).toBe('synced')
  expect(isUnchangedSince('entries', id, second)).toBe(true)
})

test('what is written while a push is on its way is sent after it, and does not pass for sent', () => {
  write('a Up.')
  const [{ id = '' } = {}] = claimDirtyRowsForPush('entries', 100)
  write('a Up. | b Rain.')
  expect(claimDirtyRowsForPush('entries', 100)).toEqual([]) // another batch of the same cycle
  markSyncedBatch('entries', [{ id, serverUpdatedAt: LONG_AGO }])
  expect(getEntryByDate(DAY)?.sync_status).toBe('dirty')
  expect(claimDirtyRowsForPush('entries', 100)).toMatchObject([{ content: textOf('a Up. | b Rain.') }])
})

test('rows that could not be pushed are dirty again, but not those that were confirmed', () => {
  const ids = ['2026-03-01', '2026-03-02'].map((entry_date) => addRow('entries', { entry_date, sync_status: 'dirty' }))
  expect(claimDirtyRowsForPush('entries', 10)).toHaveLength(2)
  expect(claimDirtyRowsForPush('entries', 10)).toEqual([])
  markSyncedBatch('entries', [{ id: ids[0] ?? '', serverUpdatedAt: SOON }])
  resetToDirtyBatch('entries', ids)
  expect(claimDirtyRowsForPush('entries', 10).map(({ id }) => id)).toEqual(ids.slice(1))
})
