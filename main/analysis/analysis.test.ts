/** Finished days on their whole way, through the real client and the local AI service. */

import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { getAnalysisConfig } from '#config/environment.ts'
import { SYNCED_TABLES } from '#db/records/synced-tables.ts'
import type { Kind } from '#dev/ai-proxy/kinds.ts'
import { useTestAiWork } from '#dev/test-ai-work.ts'
import { addRow } from '#dev/test-journal.ts'
import { testDek } from '#dev/test-user.ts'
import type { ChatCompletionRequest } from '#services/ai/chat-types.ts'
import type { EntrySchedulingStatus } from '#shared/analysis.ts'
import { stripMomentThreadLinksFromMarkdown } from '#shared/moment-thread-links.ts'
import { encryptedFieldsOf } from '#workers/sync/encrypted-fields.ts'
import { clearDEK, setDEK } from '../crypto/unlocked-key.ts'
import { getCurrentUserId, getDatabase } from '../db/connection.ts'
import { getImageSource } from '../db-ops/analysis-jobs.ts'
import { resetEntryAnalysis } from '../db-ops/entries.ts'
import { notifyLocalWrite } from '../db-ops/records.ts'
import { type AnalysisManager, initAnalysisManager, shutdownAnalysisManager } from './analysis-manager.ts'

const service = await useTestAiWork()
let manager: AnalysisManager

afterEach(() => shutdownAnalysisManager())

async function start() {
  manager = initAnalysisManager({ ...getAnalysisConfig(), tinfoilProxyUrl: service.url })
  await manager.initialize(getCurrentUserId() ?? '')
  manager.start()
}

const finishedDay = (entry_date: string, ...paragraphs: string[]) => {
  const content = paragraphs.map((text) => ({ type: 'paragraph', content: [{ type: 'text', text, styles: {} }] }))
  return addRow('entries', { entry_date, content: JSON.stringify(content), is_finished: true })
}

const rows = (sql: string, ...values: unknown[]) =>
  getDatabase()
    .prepare(sql)
    .raw()
    .all(...values)
const kindsOf = (...days: string[]) => {
  const statuses = manager.getEntrySchedulingStatuses(days) as Record<string, EntrySchedulingStatus>
  return days.map((day) => statuses[day]?.kind)
}
/** Requests of a kind that hold a text: some of an earlier test may still arrive. */
const askedFor = (kind: string, holding = '') =>
  service.log.filter((request) => request.kind === kind && JSON.stringify(request.body).includes(holding))

/** A model that says nothing usable about these texts. Answers how to end it. */
function refuse(kind: Kind, holding?: string) {
  service.disturb({ kind, holding, content: 'I can not help with that.' })
  return () => service.reset()
}

async function isQuiet() {
  let calm = 0
  while (calm < 3) {
    await sleep(30)
    calm = manager.hasScheduledAnalysisWork() || manager.getAuxiliaryJobCount() > 0 ? 0 : calm + 1
  }
}

const FIRST = 'My sister Ana called this morning. She has found a flat by the sea.'
const SECOND = 'In the afternoon I had my first piano lesson. I played with both hands, and I was happy.'

test('a first page becomes moments and threads, and every sentence stands in one of them', async () => {
  finishedDay('2026-03-01', FIRST, SECOND)
  await start()
  await isQuiet()
  expect(kindsOf('2026-03-01')).toEqual(['done'])
  const texts = rows('select content from moments order by content')
    .flat()
    .map(String)
    .map(stripMomentThreadLinksFromMarkdown)
  expect(texts).toEqual([SECOND, FIRST])
  const threads = () => rows('select name, type, summary is not null from threads order by name')
  await vi.waitFor(() => {
    expect(threads()).toEqual([
      ['Ana', 'RELATIONSHIP', 1],
      ['Piano', 'INTEREST', 1],
    ])
  })
  expect(rows('select distinct enrichment_status from moments')).toEqual([['enriched']])

  const sentInTheClear = SYNCED_TABLES.flatMap((table) => {
    const fields = getDatabase().prepare<[], object>(`select * from ${table}`).all().flatMap(Object.entries)
    return fields.filter(([column]) => !encryptedFieldsOf(table).includes(column))
  })
  expect(JSON.stringify(sentInTheClear)).not.toMatch(/Ana|piano|called/i)
})

test('a day that no model can read holds up no other, and is analysed when it can be', async () => {
  const days = ['2026-03-01', '2026-03-02', '2026-03-03', '2026-03-04', '2026-03-05']
  for (const day of days) finishedDay(day, `On ${day} I ran nine kilometres with Jonas.`)
  const stopRefusing = refuse('entry_extraction', '2026-03-03')
  await start()
  await isQuiet()
  expect(kindsOf(...days)).toEqual(['done', 'done', 'failed', 'done', 'done'])
  expect(rows("select error from entry_analysis where status = 'failed'")).toEqual([['Extract moments']])

  stopRefusing()
  const [[entryId]] = rows("select id from entries where entry_date = '2026-03-03'") as [[string]]
  expect(manager.retryEntry(entryId)).toMatchObject({ success: true })
  await isQuiet()
  expect(kindsOf(...days)).toEqual(days.map(() => 'done'))
  expect(rows("select count(*) from threads where name = 'Jonas'")).toEqual([[1]])
})

test('a model that can read nothing is not asked for every single day', async () => {
  const days = Array.from({ length: 20 }, (_, index) => `2026-03-${String(index + 1).padStart(2, '0')}`)
  for (const day of days) finishedDay(day, 'A long day. It rained.')
  refuse('entry_extraction')
  await start()
  await vi.waitFor(() => expect(manager.getPauseReason()).toBe('service_unavailable'))
  expect(rows("select count(*) from entry_analysis where status = 'failed'")).toEqual([[3]])
  expect(askedFor('entry_extraction').length).toBeLessThanOrEqual(20)
})

test('a service that is down is asked twice; later it goes on from there', async () => {
  finishedDay('2026-03-01', FIRST, SECOND)
  service.disturb({ kind: 'investigation', status: 503 })
  await start()
  await vi.waitFor(() => expect(manager.getPauseReason()).toBe('service_unavailable'))
  expect(kindsOf('2026-03-01')).toEqual(['unavailable'])
  expect(askedFor('investigation')).toHaveLength(2)

  const extracted = askedFor('entry_extraction', 'piano').length
  service.reset()
  manager.retryPending()
  await isQuiet()
  expect(kindsOf('2026-03-01')).toEqual(['done'])
  expect([extracted, askedFor('entry_extraction', 'piano').length]).toEqual([1, 0])
})

const withStatus = (status: string) =>
  rows('select entry_date from entries join entry_analysis on entry_id = entries.id where status = ?', status).flat()

test.each([
  ['entry_extraction', 'text'],
  ['investigation', 'description'], // what is found of the day for another one has other names
] as const)('a day at whose %s the service itself fails keeps no other from being analysed', async (kind, field) => {
  const entryId = finishedDay('2026-03-01', 'My first xylophone lesson, with Petra.')
  for (const day of ['2026-03-02', '2026-03-03']) finishedDay(day, `On ${day} I ran nine kilometres with Jonas.`)
  service.disturb({ kind, holding: `${field}\\":\\"My first`, status: 500 })
  await start()
  // Otherwise somebody would have to end a pause for each new day, for ever.
  while (withStatus('failed').length === 0) {
    if (manager.getPauseReason() === 'service_unavailable') manager.retryPending()
    await sleep(30)
  }
  await isQuiet()
  expect(withStatus('failed')).toEqual(['2026-03-01'])

  manager.retryEntry(entryId)
  await isQuiet()
  expect(manager.getPauseReason()).toBeNull()
  expect(withStatus('failed')).toEqual(['2026-03-01'])
  expect(withStatus('done').sort()).toEqual(['2026-03-02', '2026-03-03'])

  service.reset()
  manager.retryEntry(entryId)
  await isQuiet()
  expect(withStatus('done')).toHaveLength(3)
})

test('days at which the service always fails pause nothing when all are tried again at once', async () => {
  const days = ['2026-03-01', '2026-03-02', '2026-03-03']
  const entryIds = days.map((day) => finishedDay(day, `On ${day} I ran nine kilometres with Jonas.`))
  refuse('entry_extraction')
  await start()
  await isQuiet()
  expect(withStatus('failed')).toHaveLength(3)
  service.reset()
  service.disturb({ kind: 'entry_extraction', status: 500 })
  for (const entryId of entryIds) manager.retryEntry(entryId)
  await isQuiet()
  expect(manager.getPauseReason()).toBeNull()
  expect(withStatus('failed')).toHaveLength(3)
})

test.each(['independent_moment_enrichment', 'thread_update'] as const)(
  'a text at whose %s the service itself fails keeps no later day from being analysed',
  async (kind) => {
    finishedDay('2026-03-01', FIRST, SECOND)
    service.disturb({ kind, holding: 'piano', status: 500 })
    await start()
    await vi.waitFor(() => expect(askedFor(kind, 'piano').length).toBeGreaterThan(1))
    await isQuiet()
    manager.scheduleFinishedEntry(finishedDay('2026-03-02', 'Ana wrote again.'))
    await isQuiet()
    expect(kindsOf('2026-03-01', '2026-03-02')).toEqual(['done', 'done'])
  },
)

test.each([
  ['moments and threads', ['independent_moment_enrichment', 'thread_update']],
  ['threads', ['thread_update']],
] as const)('an outage while %s are refined costs none of them anything', async (_case, kinds) => {
  finishedDay(
    '2026-03-01',
    FIRST,
    SECOND,
    'Jonas had a fever, and I stayed at home.',
    'I quit my job at the bakery today.',
  )
  for (const kind of kinds) service.disturb({ kind, status: 503 })
  await start()
  await vi.waitFor(() => expect(manager.getPauseReason()).toBe('service_unavailable'))
  service.reset()
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 })
  onTestFinished(() => void vi.useRealTimers())
  manager.retryPending()
  await vi.waitFor(() => {
    expect(rows('select distinct enrichment_status from moments')).toEqual([['enriched']])
    expect(rows("select name from threads where coalesce(summary, '') = ''")).toEqual([])
  })
})

test('what an outage of minutes kept from being refined is refined later, though somebody tried again meanwhile', async () => {
  finishedDay('2026-03-01', FIRST)
  for (const kind of ['independent_moment_enrichment', 'thread_update'] as const) service.disturb({ kind, status: 503 })
  await start()
  onTestFinished(() => void vi.useRealTimers())
  const waitAndLook = async (minutes: number) => {
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + minutes * 60_000 })
    manager.retryPending()
    notifyLocalWrite('any save')
    await isQuiet()
  }
  await isQuiet()
  for (let attempt = 0; attempt < 3; attempt++) await waitAndLook(2)
  service.reset()
  await waitAndLook(60)
  await vi.waitFor(() => {
    expect(rows('select distinct enrichment_status from moments')).toEqual([['enriched']])
    expect(rows("select name from threads where coalesce(summary, '') = ''")).toEqual([])
  })
})

test('a photo waits for the profile of a thread, though the service was in trouble for a moment on each of its days', async () => {
  const image = addRow('entry_attachments', { entry_id: finishedDay('2026-03-01', FIRST), storage_key: 'k' })
  service.disturb({ kind: 'thread_update', status: 503, times: 2 })
  await start()
  await isQuiet()
  await vi.waitFor(() => expect(askedFor('thread_update')).toHaveLength(2))
  await sleep(100)
  expect(getImageSource(image)).toBeNull()

  service.disturb({ kind: 'thread_update', status: 503, times: 4 })
  manager.scheduleFinishedEntry(finishedDay('2026-03-02', 'Ana wrote again.'))
  await isQuiet()
  await vi.waitFor(() => expect(askedFor('thread_update')).toHaveLength(6))
  await sleep(100)
  expect(getImageSource(image)).toBeNull()
})

test('a day that is tried again while nothing can be searched fails, instead of going without threads for good', async () => {
  finishedDay('2026-02-01', 'I met Jonas at the lake.')
  const entryId = finishedDay('2026-03-01', SECOND)
  const stopRefusing = refuse('entry_extraction', 'piano')
  await start()
  await isQuiet()
  stopRefusing()
  service.disturb({ kind: 'embeddings', status: 503 })
  manager.retryEntry(entryId)
  await isQuiet()
  expect(kindsOf('2026-03-01')).toEqual(['failed'])
})

test('several moments in a row at which the service always fails end no more than a few pauses', async () => {
  for (const day of ['01', '02', '03', '04']) finishedDay(`2026-03-${day}`, 'Jonas had a fever, and I stayed at home.')
  finishedDay('2026-03-05', SECOND)
  service.disturb({ kind: 'independent_moment_enrichment', holding: 'Jonas', status: 500 })
  await start()
  const isRefined = () => rows("select 1 from moments where enrichment_status = 'enriched'").length > 0
  for (let pauses = 0; !isRefined() && pauses < 5; ) {
    await sleep(30)
    if (manager.getPauseReason() !== 'service_unavailable') continue
    pauses++
    manager.retryPending()
  }
  expect(isRefined()).toBe(true)
})

test("an outage is no day's fault, however often somebody tries again", async () => {
  finishedDay('2026-03-01', FIRST, SECOND)
  service.disturb({ kind: 'entry_extraction', status: 503 })
  await start()
  for (let attempt = 0; attempt < 5; attempt++) {
    await vi.waitFor(() => expect(manager.getPauseReason()).toBe('service_unavailable'))
    manager.retryPending()
  }
  await vi.waitFor(() => expect(manager.getPauseReason()).toBe('service_unavailable'))
  service.reset()
  manager.retryPending()
  await isQuiet()
  expect(kindsOf('2026-03-01')).toEqual(['done'])
})

test('whoever clicks "Try again" twice disturbs nothing', async () => {
  finishedDay('2026-03-01', FIRST, SECOND)
  service.disturb({ kind: 'entry_extraction', times: 1, delayMs: 500 })
  await start()
  await vi.waitFor(() => expect(askedFor('entry_extraction', 'piano')).toHaveLength(1))
  manager.retryPending()
  await isQuiet()
  expect(kindsOf('2026-03-01')).toEqual(['done'])
  expect(askedFor('entry_extraction', 'piano')).toHaveLength(1)
})

test('what changes elsewhere meanwhile throws no finished work away', async () => {
  const other = finishedDay('2026-02-01', 'The allotment needs water.')
  const allotment = addRow('threads', { name: 'Allotment', summary: 'A plot of land.' })
  const moment_id = addRow('moments', { entry_id: other, content: 'The allotment.', enrichment_status: 'enriched' })
  addRow('relations', { entry_id: other, moment_id, thread_id: allotment })
  addRow('entry_analysis', { entry_id: other, status: 'done', version: 7 })
  finishedDay('2026-03-01', FIRST, SECOND)
  for (const kind of ['investigation', 'thread_update', 'independent_moment_enrichment'] as const) {
    service.disturb({ kind, delayMs: 700 })
  }
  await start()
  await vi.waitFor(() => expect(askedFor('investigation')).toHaveLength(1))
  resetEntryAnalysis(other)
  manager.cancelEntry(other)
  // As a push gives them, a few seconds after each write.
  const pushes = setInterval(() => {
    for (const table of ['entries', 'moments', 'threads', 'relations', 'entry_analysis']) {
      getDatabase()
        .prepare(`update ${table} set updated_at = ?`)
        .run(new Date(Date.now() + 5000).toISOString())
    }
  }, 100)
  await isQuiet()
  clearInterval(pushes)
  expect(kindsOf('2026-03-01', '2026-02-01')).toEqual(['done', 'unfinished'])
  const openings = askedFor('investigation', 'piano').filter(
    ({ body }) => !JSON.stringify(body).includes('tool_call_id'),
  )
  expect([askedFor('entry_extraction', 'piano').length, openings.length]).toEqual([1, 1])
  expect(askedFor('independent_moment_enrichment')).toHaveLength(2)
  const profiled = () => rows("select summary <> '' from threads where deleted_at is null")
  await vi.waitFor(() => expect(profiled()).toEqual([[1], [1]]))

  getDatabase().exec("update threads set name = null where name = 'Piano'")
  manager.scheduleFinishedEntry(finishedDay('2026-03-02', 'Ana wrote again.'))
  await isQuiet()
  expect(kindsOf('2026-03-02')).toEqual(['done'])
})

test('what arrives after a lock is not stored, and the day goes on when the journal is open again', async () => {
  finishedDay('2026-03-01', FIRST, SECOND)
  service.disturb({ kind: 'entry_extraction', times: 1, delayMs: 500 })
  await start()
  await vi.waitFor(() => expect(askedFor('entry_extraction', 'piano')).toHaveLength(1))
  clearDEK()
  await sleep(1500)
  await expect
    .poll(() => rows('select status, (select count(*) from moments) from entry_analysis'))
    .toEqual([['idle', 0]])
  setDEK(testDek())
  await isQuiet()
  expect(kindsOf('2026-03-01')).toEqual(['done'])
})

test('a thread that no model will describe goes without, and nothing waits for it', async () => {
  const entry_id = finishedDay('2026-03-01', FIRST, SECOND)
  const image = addRow('entry_attachments', { entry_id, storage_key: 'k' })
  refuse('thread_update', 'Piano')
  await start()
  await isQuiet()
  const profiled = () => rows("select name from threads where summary <> '' order by name").flat()
  await vi.waitFor(() => expect(profiled()).toEqual(['Ana']))
  await vi.waitFor(() => expect(askedFor('thread_update', 'Piano')).toHaveLength(4))
  await sleep(100)
  expect([kindsOf('2026-03-01'), manager.getPauseReason()]).toEqual([['done'], null])
  expect(getImageSource(image)).not.toBeNull()

  service.reset()
  manager.scheduleFinishedEntry(finishedDay('2026-03-02', 'Ana wrote again.'))
  await isQuiet()
  expect(askedFor('thread_update', 'Piano')).toHaveLength(0)
  manager.scheduleFinishedEntry(finishedDay('2026-03-03', 'I played the piano all day.'))
  await vi.waitFor(() => expect(profiled()).toEqual(['Ana', 'Piano']))
})

test('an investigation learns from its mistakes, and ends even if it never comes to a plan', async () => {
  const earlier = finishedDay('2026-02-01', 'It rained.')
  addRow('moments', { entry_id: earlier, content: 'It rained.', enrichment_status: 'enriched' })
  addRow('entry_analysis', { entry_id: earlier, status: 'done', version: 7 })
  finishedDay('2026-03-01', FIRST, SECOND)
  const call = { id: 'c', type: 'function' as const, function: { name: 'find_moments', arguments: '{"limit": 0}' } }
  service.disturb({ kind: 'investigation', toolCalls: [call] })
  await start()
  await isQuiet()
  const requests = askedFor('investigation', 'piano').map(({ body }) => body as ChatCompletionRequest)
  expect(JSON.stringify(requests[1]?.messages.at(-1))).toContain('Invalid arguments')
  expect(requests.map(({ tools }) => tools?.length)).toEqual([...Array(15).fill(3), 1, 1])
  expect([kindsOf('2026-03-01'), rows('select * from threads')]).toEqual([['done'], []])
})
