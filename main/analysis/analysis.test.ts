/** Tests the whole analysis of finished days, with the real AI client and the local AI service. */

import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { getAnalysisConfig } from '#config/environment.ts'
import { SYNCED_TABLES } from '#db/records/synced-tables.ts'
import type { RequestKind } from '#dev/ai-proxy/requests.ts'
import { useTestAiService } from '#dev/test-ai-service.ts'
import { addRow } from '#dev/test-journal.ts'
import { testDek } from '#dev/test-user.ts'
import type { ChatCompletionRequest } from '#services/ai/chat-types.ts'
import type { EntrySchedulingStatus } from '#shared/analysis.ts'
import { stripMomentThreadLinksFromMarkdown } from '#shared/moment-thread-links.ts'
import { encryptedFieldsOf } from '#workers/sync/encrypted-fields.ts'
import { clearDEK, setDEK } from '../crypto/unlocked-key.ts'
import { getCurrentUserId, getDatabase } from '../db/connection.ts'
import { getImageSource } from '../db-ops/derived-analysis-jobs.ts'
import { resetEntryAnalysis } from '../db-ops/entries.ts'
import { notifyLocalWrite } from '../db-ops/records.ts'
import { type AnalysisManager, initAnalysisManager, shutdownAnalysisManager } from './analysis-manager.ts'

const service = await useTestAiService()
let manager: AnalysisManager

afterEach(() => shutdownAnalysisManager())

async function startManager() {
  manager = initAnalysisManager({ ...getAnalysisConfig(), tinfoilProxyUrl: service.url })
  await manager.initialize(getCurrentUserId() ?? '')
  manager.start()
}

const addFinishedDay = (entry_date: string, ...paragraphs: string[]) => {
  const content = paragraphs.map((text) => ({ type: 'paragraph', content: [{ type: 'text', text, styles: {} }] }))
  return addRow('entries', { entry_date, content: JSON.stringify(content), is_finished: true })
}

const queryRows = (sql: string, ...values: unknown[]) =>
  getDatabase()
    .prepare(sql)
    .raw()
    .all(...values)
const getStatusKinds = (...days: string[]) => {
  const statuses = manager.getEntrySchedulingStatuses(days) as Record<string, EntrySchedulingStatus>
  return days.map((day) => statuses[day]?.kind)
}
/**
 * Returns the logged requests of a kind that contain a text. Pass a text that only this test uses, because requests of
 * an earlier test may still arrive.
 */
const getRequests = (kind: string, holding = '') =>
  service.log.filter((request) => request.kind === kind && JSON.stringify(request.body).includes(holding))

/** Makes the service respond with text instead of JSON. Returns a function that ends this. */
function giveUnusableAnswers(kind: RequestKind, holding?: string) {
  service.disturb({ kind, holding, content: 'I can not help with that.' })
  return () => service.reset()
}

async function waitUntilIdle() {
  let idleChecks = 0
  while (idleChecks < 3) {
    await sleep(30)
    idleChecks = manager.hasScheduledAnalysisWork() || manager.getAuxiliaryJobCount() > 0 ? 0 : idleChecks + 1
  }
}

const CALL_FROM_ANA = 'My sister Ana called this morning. She has found a flat by the sea.'
const PIANO_LESSON = 'In the afternoon I had my first piano lesson. I played with both hands, and I was happy.'

test('turns a first entry into moments and threads, with each sentence in exactly one moment', async () => {
  addFinishedDay('2026-03-01', CALL_FROM_ANA, PIANO_LESSON)
  await startManager()
  await waitUntilIdle()
  expect(getStatusKinds('2026-03-01')).toEqual(['done'])
  const texts = queryRows('select content from moments order by content')
    .flat()
    .map(String)
    .map(stripMomentThreadLinksFromMarkdown)
  expect(texts).toEqual([PIANO_LESSON, CALL_FROM_ANA])
  const threads = () => queryRows('select name, type, summary is not null from threads order by name')
  await vi.waitFor(() => {
    expect(threads()).toEqual([
      ['Ana', 'RELATIONSHIP', 1],
      ['Piano', 'INTEREST', 1],
    ])
  })
  expect(queryRows('select distinct enrichment_status from moments')).toEqual([['enriched']])

  const unencryptedFields = SYNCED_TABLES.flatMap((table) => {
    const fields = getDatabase().prepare<[], object>(`select * from ${table}`).all().flatMap(Object.entries)
    return fields.filter(([column]) => !encryptedFieldsOf(table).includes(column))
  })
  expect(JSON.stringify(unencryptedFields)).not.toMatch(/Ana|piano|called/i)
})

test('analyses the other days if the model returns nothing usable for one, and that day when it is retried', async () => {
  const days = ['2026-03-01', '2026-03-02', '2026-03-03', '2026-03-04', '2026-03-05']
  for (const day of days) addFinishedDay(day, `On ${day} I ran nine kilometres with Jonas.`)
  const giveNormalAnswers = giveUnusableAnswers('entry_extraction', '2026-03-03')
  await startManager()
  await waitUntilIdle()
  expect(getStatusKinds(...days)).toEqual(['done', 'done', 'failed', 'done', 'done'])
  expect(queryRows("select error from entry_analysis where status = 'failed'")).toEqual([['Extract moments']])

  giveNormalAnswers()
  const [[entryId]] = queryRows("select id from entries where entry_date = '2026-03-03'") as [[string]]
  expect(manager.retryEntry(entryId)).toMatchObject({ success: true })
  await waitUntilIdle()
  expect(getStatusKinds(...days)).toEqual(days.map(() => 'done'))
  expect(queryRows("select count(*) from threads where name = 'Jonas'")).toEqual([[1]])
})

test('pauses after a few days if the model returns nothing usable for any of them', async () => {
  const days = Array.from({ length: 20 }, (_, index) => `2026-03-${String(index + 1).padStart(2, '0')}`)
  for (const day of days) addFinishedDay(day, 'A long day. It rained.')
  giveUnusableAnswers('entry_extraction')
  await startManager()
  await vi.waitFor(() => expect(manager.getPauseReason()).toBe('service_unavailable'))
  expect(queryRows("select count(*) from entry_analysis where status = 'failed'")).toEqual([[3]])
  expect(getRequests('entry_extraction').length).toBeLessThanOrEqual(20)
})

test('sends a failed request twice, then pauses, and later continues without repeating finished steps', async () => {
  addFinishedDay('2026-03-01', CALL_FROM_ANA, PIANO_LESSON)
  service.disturb({ kind: 'investigation', status: 503 })
  await startManager()
  await vi.waitFor(() => expect(manager.getPauseReason()).toBe('service_unavailable'))
  expect(getStatusKinds('2026-03-01')).toEqual(['unavailable'])
  expect(getRequests('investigation')).toHaveLength(2)

  const extracted = getRequests('entry_extraction', 'piano').length
  service.reset()
  manager.retryPending()
  await waitUntilIdle()
  expect(getStatusKinds('2026-03-01')).toEqual(['done'])
  expect([extracted, getRequests('entry_extraction', 'piano').length]).toEqual([1, 0])
})

const getDaysWithStatus = (status: string) =>
  queryRows(
    'select entry_date from entries join entry_analysis on entry_id = entries.id where status = ?',
    status,
  ).flat()

test.each([
  ['entry_extraction', 'text'],
  // other days' investigations can contain this day's text too, but not as a `description`
  ['investigation', 'description'],
] as const)('analyses the other days if the service always fails at the %s request of one day', async (kind, field) => {
  const entryId = addFinishedDay('2026-03-01', 'My first xylophone lesson, with Petra.')
  for (const day of ['2026-03-02', '2026-03-03']) addFinishedDay(day, `On ${day} I ran nine kilometres with Jonas.`)
  service.disturb({ kind, holding: `${field}\\":\\"My first`, status: 500 })
  await startManager()
  // Retry after each pause until the day is marked as failed. If it never failed, each new day would cause another
  // pause.
  while (getDaysWithStatus('failed').length === 0) {
    if (manager.getPauseReason() === 'service_unavailable') manager.retryPending()
    await sleep(30)
  }
  await waitUntilIdle()
  expect(getDaysWithStatus('failed')).toEqual(['2026-03-01'])

  manager.retryEntry(entryId)
  await waitUntilIdle()
  expect(manager.getPauseReason()).toBeNull()
  expect(getDaysWithStatus('failed')).toEqual(['2026-03-01'])
  expect(getDaysWithStatus('done').sort()).toEqual(['2026-03-02', '2026-03-03'])

  service.reset()
  manager.retryEntry(entryId)
  await waitUntilIdle()
  expect(getDaysWithStatus('done')).toHaveLength(3)
})

test("doesn't pause if several failed days are retried together and the service fails at all of them again", async () => {
  const days = ['2026-03-01', '2026-03-02', '2026-03-03']
  const entryIds = days.map((day) => addFinishedDay(day, `On ${day} I ran nine kilometres with Jonas.`))
  giveUnusableAnswers('entry_extraction')
  await startManager()
  await waitUntilIdle()
  expect(getDaysWithStatus('failed')).toHaveLength(3)
  service.reset()
  service.disturb({ kind: 'entry_extraction', status: 500 })
  for (const entryId of entryIds) manager.retryEntry(entryId)
  await waitUntilIdle()
  expect(manager.getPauseReason()).toBeNull()
  expect(getDaysWithStatus('failed')).toHaveLength(3)
})

test.each(['independent_moment_enrichment', 'thread_update'] as const)(
  'analyses later days even if the service always fails at the %s request for one text',
  async (kind) => {
    addFinishedDay('2026-03-01', CALL_FROM_ANA, PIANO_LESSON)
    service.disturb({ kind, holding: 'piano', status: 500 })
    await startManager()
    await vi.waitFor(() => expect(getRequests(kind, 'piano').length).toBeGreaterThan(1))
    await waitUntilIdle()
    manager.scheduleFinishedEntry(addFinishedDay('2026-03-02', 'Ana wrote again.'))
    await waitUntilIdle()
    expect(getStatusKinds('2026-03-01', '2026-03-02')).toEqual(['done', 'done'])
  },
)

test.each([
  ['moments and threads', ['independent_moment_enrichment', 'thread_update']],
  ['threads', ['thread_update']],
] as const)('refines all %s after an outage of the service', async (_case, kinds) => {
  addFinishedDay(
    '2026-03-01',
    CALL_FROM_ANA,
    PIANO_LESSON,
    'Jonas had a fever, and I stayed at home.',
    'I quit my job at the bakery today.',
  )
  for (const kind of kinds) service.disturb({ kind, status: 503 })
  await startManager()
  await vi.waitFor(() => expect(manager.getPauseReason()).toBe('service_unavailable'))
  service.reset()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
  onTestFinished(() => void vi.useRealTimers())
  manager.retryPending()
  await vi.waitFor(() => {
    expect(queryRows('select distinct enrichment_status from moments')).toEqual([['enriched']])
    expect(queryRows("select name from threads where coalesce(summary, '') = ''")).toEqual([])
  })
})

test('refines moments and threads after a long outage, even if the user has retried several times during it', async () => {
  addFinishedDay('2026-03-01', CALL_FROM_ANA)
  for (const kind of ['independent_moment_enrichment', 'thread_update'] as const) service.disturb({ kind, status: 503 })
  await startManager()
  onTestFinished(() => void vi.useRealTimers())
  const advanceAndRetry = async (minutes: number) => {
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + minutes * 60_000 })
    manager.retryPending()
    notifyLocalWrite('any save')
    await waitUntilIdle()
  }
  await waitUntilIdle()
  for (let attempt = 0; attempt < 3; attempt++) await advanceAndRetry(2)
  service.reset()
  await advanceAndRetry(60)
  await vi.waitFor(() => {
    expect(queryRows('select distinct enrichment_status from moments')).toEqual([['enriched']])
    expect(queryRows("select name from threads where coalesce(summary, '') = ''")).toEqual([])
  })
})

test('matches no image before its thread has a profile, even if requests for the profile fail now and then', async () => {
  const image = addRow('entry_attachments', { entry_id: addFinishedDay('2026-03-01', CALL_FROM_ANA), storage_key: 'k' })
  service.disturb({ kind: 'thread_update', status: 503, times: 2 })
  await startManager()
  await waitUntilIdle()
  await vi.waitFor(() => expect(getRequests('thread_update')).toHaveLength(2))
  await sleep(100)
  expect(getImageSource(image)).toBeNull()

  service.disturb({ kind: 'thread_update', status: 503, times: 4 })
  manager.scheduleFinishedEntry(addFinishedDay('2026-03-02', 'Ana wrote again.'))
  await waitUntilIdle()
  await vi.waitFor(() => expect(getRequests('thread_update')).toHaveLength(6))
  await sleep(100)
  expect(getImageSource(image)).toBeNull()
})

test('marks a retried day as failed if the search is unavailable, instead of storing it without threads', async () => {
  addFinishedDay('2026-02-01', 'I met Jonas at the lake.')
  const entryId = addFinishedDay('2026-03-01', PIANO_LESSON)
  const giveNormalAnswers = giveUnusableAnswers('entry_extraction', 'piano')
  await startManager()
  await waitUntilIdle()
  giveNormalAnswers()
  service.disturb({ kind: 'embeddings', status: 503 })
  manager.retryEntry(entryId)
  await waitUntilIdle()
  expect(getStatusKinds('2026-03-01')).toEqual(['failed'])
})

test('enriches the other moments after a few pauses if the service always fails at several moments in a row', async () => {
  for (const day of ['01', '02', '03', '04'])
    addFinishedDay(`2026-03-${day}`, 'Jonas had a fever, and I stayed at home.')
  addFinishedDay('2026-03-05', PIANO_LESSON)
  service.disturb({ kind: 'independent_moment_enrichment', holding: 'Jonas', status: 500 })
  await startManager()
  const isAnyMomentEnriched = () => queryRows("select 1 from moments where enrichment_status = 'enriched'").length > 0
  for (let pauses = 0; !isAnyMomentEnriched() && pauses < 5; ) {
    await sleep(30)
    if (manager.getPauseReason() !== 'service_unavailable') continue
    pauses++
    manager.retryPending()
  }
  expect(isAnyMomentEnriched()).toBe(true)
})

test("doesn't mark a day as failed during an outage, however often the user retries", async () => {
  addFinishedDay('2026-03-01', CALL_FROM_ANA, PIANO_LESSON)
  service.disturb({ kind: 'entry_extraction', status: 503 })
  await startManager()
  for (let attempt = 0; attempt < 5; attempt++) {
    await vi.waitFor(() => expect(manager.getPauseReason()).toBe('service_unavailable'))
    manager.retryPending()
  }
  await vi.waitFor(() => expect(manager.getPauseReason()).toBe('service_unavailable'))
  service.reset()
  manager.retryPending()
  await waitUntilIdle()
  expect(getStatusKinds('2026-03-01')).toEqual(['done'])
})

test('repeats no request if the user clicks "Try again" twice', async () => {
  addFinishedDay('2026-03-01', CALL_FROM_ANA, PIANO_LESSON)
  service.disturb({ kind: 'entry_extraction', times: 1, delayMs: 500 })
  await startManager()
  await vi.waitFor(() => expect(getRequests('entry_extraction', 'piano')).toHaveLength(1))
  manager.retryPending()
  await waitUntilIdle()
  expect(getStatusKinds('2026-03-01')).toEqual(['done'])
  expect(getRequests('entry_extraction', 'piano')).toHaveLength(1)
})

test('repeats no request if other days, threads or timestamps change during the analysis', async () => {
  const other = addFinishedDay('2026-02-01', 'The allotment needs water.')
  const allotment = addRow('threads', { name: 'Allotment', summary: 'A plot of land.' })
  const moment_id = addRow('moments', { entry_id: other, content: 'The allotment.', enrichment_status: 'enriched' })
  addRow('relations', { entry_id: other, moment_id, thread_id: allotment })
  addRow('entry_analysis', { entry_id: other, status: 'done', version: 7 })
  addFinishedDay('2026-03-01', CALL_FROM_ANA, PIANO_LESSON)
  for (const kind of ['investigation', 'thread_update', 'independent_moment_enrichment'] as const) {
    service.disturb({ kind, delayMs: 700 })
  }
  await startManager()
  await vi.waitFor(() => expect(getRequests('investigation')).toHaveLength(1))
  resetEntryAnalysis(other)
  manager.cancelEntry(other)
  // Change `updated_at` of all rows again and again, as a push does a few seconds after each write.
  const pushes = setInterval(() => {
    for (const table of ['entries', 'moments', 'threads', 'relations', 'entry_analysis']) {
      getDatabase()
        .prepare(`update ${table} set updated_at = ?`)
        .run(new Date(Date.now() + 5000).toISOString())
    }
  }, 100)
  await waitUntilIdle()
  clearInterval(pushes)
  expect(getStatusKinds('2026-03-01', '2026-02-01')).toEqual(['done', 'unfinished'])
  const openingRequests = getRequests('investigation', 'piano').filter(
    ({ body }) => !JSON.stringify(body).includes('tool_call_id'),
  )
  expect([getRequests('entry_extraction', 'piano').length, openingRequests.length]).toEqual([1, 1])
  expect(getRequests('independent_moment_enrichment')).toHaveLength(2)
  const hasProfiles = () => queryRows("select summary <> '' from threads where deleted_at is null")
  await vi.waitFor(() => expect(hasProfiles()).toEqual([[1], [1]]))

  getDatabase().exec("update threads set name = null where name = 'Piano'")
  manager.scheduleFinishedEntry(addFinishedDay('2026-03-02', 'Ana wrote again.'))
  await waitUntilIdle()
  expect(getStatusKinds('2026-03-02')).toEqual(['done'])
})

test('drops a response that arrives after the journal was locked, and continues the day when it is unlocked', async () => {
  addFinishedDay('2026-03-01', CALL_FROM_ANA, PIANO_LESSON)
  service.disturb({ kind: 'entry_extraction', times: 1, delayMs: 500 })
  await startManager()
  await vi.waitFor(() => expect(getRequests('entry_extraction', 'piano')).toHaveLength(1))
  clearDEK()
  await sleep(1500)
  await expect
    .poll(() => queryRows('select status, (select count(*) from moments) from entry_analysis'))
    .toEqual([['idle', 0]])
  setDEK(testDek())
  await waitUntilIdle()
  expect(getStatusKinds('2026-03-01')).toEqual(['done'])
})

test('leaves a thread without a profile if the model returns none, and lets nothing wait for it', async () => {
  const entry_id = addFinishedDay('2026-03-01', CALL_FROM_ANA, PIANO_LESSON)
  const image = addRow('entry_attachments', { entry_id, storage_key: 'k' })
  giveUnusableAnswers('thread_update', 'Piano')
  await startManager()
  await waitUntilIdle()
  const getThreadsWithProfile = () => queryRows("select name from threads where summary <> '' order by name").flat()
  await vi.waitFor(() => expect(getThreadsWithProfile()).toEqual(['Ana']))
  await vi.waitFor(() => expect(getRequests('thread_update', 'Piano')).toHaveLength(4))
  await sleep(100)
  expect([getStatusKinds('2026-03-01'), manager.getPauseReason()]).toEqual([['done'], null])
  expect(getImageSource(image)).not.toBeNull()

  service.reset()
  manager.scheduleFinishedEntry(addFinishedDay('2026-03-02', 'Ana wrote again.'))
  await waitUntilIdle()
  expect(getRequests('thread_update', 'Piano')).toHaveLength(0)
  manager.scheduleFinishedEntry(addFinishedDay('2026-03-03', 'I played the piano all day.'))
  await vi.waitFor(() => expect(getThreadsWithProfile()).toEqual(['Ana', 'Piano']))
})

test('tells the model about invalid tool arguments, and ends an investigation that never leads to a plan', async () => {
  const earlier = addFinishedDay('2026-02-01', 'It rained.')
  addRow('moments', { entry_id: earlier, content: 'It rained.', enrichment_status: 'enriched' })
  addRow('entry_analysis', { entry_id: earlier, status: 'done', version: 7 })
  addFinishedDay('2026-03-01', CALL_FROM_ANA, PIANO_LESSON)
  const call = { id: 'c', type: 'function' as const, function: { name: 'find_moments', arguments: '{"limit": 0}' } }
  service.disturb({ kind: 'investigation', toolCalls: [call] })
  await startManager()
  await waitUntilIdle()
  const requests = getRequests('investigation', 'piano').map(({ body }) => body as ChatCompletionRequest)
  expect(JSON.stringify(requests[1]?.messages.at(-1))).toContain('Invalid arguments')
  expect(requests.map(({ tools }) => tools?.length)).toEqual([...Array(15).fill(3), 1, 1])
  expect([getStatusKinds('2026-03-01'), queryRows('select * from threads')]).toEqual([['done'], []])
})
