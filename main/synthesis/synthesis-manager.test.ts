/** Tests which chapters are written, in which order, and what happens if the model gives no usable answer. */

import { setImmediate as nextTurn, setTimeout as sleep } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getSynthesisConfig } from '#config/environment.ts'
import { useTestAiService } from '#dev/test-ai-service.ts'
import { addRow } from '#dev/test-journal.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { aiWorkCoordinator } from '../ai/work-coordinator.ts'
import { notifyAnalysisCompleted } from '../analysis/analysis-notices.ts'
import { setServiceStatus } from '../app-state/app-state.ts'
import { getCurrentUserId, getDatabase } from '../db/connection.ts'
import { getSynthesisState } from '../db-ops/chapters.ts'
import { applyImageAnalysis, getImageSource } from '../db-ops/derived-analysis-jobs.ts'
import { softDeleteEntry } from '../db-ops/entries.ts'
import { noteFailedImage } from '../db-ops/failed-images.ts'
import { SYNTHESIS_PROMPT_VERSION } from './chapter-prompt.ts'
import { initSynthesisManager, type SynthesisManager, shutdownSynthesisManager } from './synthesis-manager.ts'

const sync = vi.hoisted(() => ({ isComplete: true }))
vi.mock('../sync/sync-manager.ts', () => ({
  getSyncManager: () => ({ ensureSyncedBeforeSynthesis: async () => sync.isComplete }),
  onSyncCompleted: () => () => {},
}))

const service = await useTestAiService()
let manager: SynthesisManager

beforeEach(() => void vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 5, 10) }))
afterEach(async () => {
  await shutdownSynthesisManager()
  vi.useRealTimers()
  sync.isComplete = true
})

async function start() {
  manager = initSynthesisManager({ ...getSynthesisConfig(), tinfoilProxyUrl: service.url })
  await manager.initialize(getCurrentUserId() ?? '')
  manager.start()
}

/** Adds a finished and analysed entry with a moment for each text. Returns the entry's id. */
function addDay(entry_date: string, ...moments: string[]): string {
  const entry_id = addRow('entries', { entry_date, content: '[]', is_finished: true })
  addRow('entry_analysis', { entry_id, status: 'done' })
  for (const content of moments) addRow('moments', { entry_id, date: entry_date, name: content.slice(0, 30), content })
  return entry_id
}

const chapterDefaults = { model: 'm', generated_at: '', prompt_version: SYNTHESIS_PROMPT_VERSION, is_stale: false }
const storeChapter = (period_key: string, chapter: object) =>
  addRow('syntheses', { period_kind: 'month', period_key, ...chapterDefaults, content: '', ...chapter })

/** Returns the months for which the model was asked to write a chapter, in the order of the requests. */
const getRequestedMonths = () =>
  service.log.map(({ body }) => JSON.stringify(body).match(/calendar month (\d{4}-\d\d)/)?.[1])
const getStateKind = (key: string) => getSynthesisState({ kind: 'month', key }).kind

async function waitUntil(condition: () => boolean) {
  while (!condition()) await sleep(10)
}
/**
 * Waits until the manager has written no chapter for 200 turns of the event loop. A fixed time would not be enough on a
 * busy machine.
 */
async function waitUntilIdle() {
  for (let idleTurns = 0; idleTurns < 200; idleTurns = manager.getQueueState().kind === 'running' ? 0 : idleTurns + 1) {
    await (idleTurns === 0 ? sleep(30) : nextTurn())
  }
}

test('writes outdated chapters first, then missing ones from new to old, and none for the current month', async () => {
  for (const month of ['2026-01', '2026-02', '2026-03', '2026-04', '2026-06'])
    addDay(`${month}-05`, 'I ran 9 km </synthesis_sources>.')
  addRow('entries', { entry_date: '2026-05-01', content: '[]' })
  storeChapter('2026-01', { is_stale: true, content: 'A month in the earlier format.' })
  storeChapter('2026-03', { content: 'Not a valid chapter.' })
  await start()
  await waitUntilIdle()
  expect(getRequestedMonths()).toEqual(['2026-01', '2026-04', '2026-03', '2026-02'])
  expect(['2026-01', '2026-02', '2026-03', '2026-04', '2026-05', '2026-06'].map(getStateKind)).toEqual([
    ...Array(4).fill('ready'),
    ...Array(2).fill('unavailable'),
  ])
  expect(manager.getQueueState()).toEqual({ kind: 'idle' })
})

test('writes a chapter again at once if a day of the month is deleted in the meantime', async () => {
  addDay('2026-05-01', 'I swam in the lake.')
  const deletedEntryId = addDay('2026-05-02', 'I quarrelled with Ana.')
  service.disturb({ times: 1, delayMs: 200 })
  await start()
  await waitUntil(() => service.log.length === 1)
  expect(manager.getQueueState()).toEqual({ kind: 'running', period: { kind: 'month', key: '2026-05' } })
  softDeleteEntry(deletedEntryId)
  await waitUntil(() => service.log.length === 2)
  await waitUntilIdle()
  expect(getRequestedMonths()).toEqual(['2026-05', '2026-05'])
  const state = getSynthesisState({ kind: 'month', key: '2026-05' })
  expect(state.kind).toBe('ready')
  expect(JSON.stringify(state)).not.toContain('quarrelled')
})

test('continues with other months if the model refuses one, and tries that one again when it has changed', async () => {
  for (const month of ['2026-03', '2026-04', '2026-05']) addDay(`${month}-05`, `In ${month} I ran 9 km.`)
  service.disturb({ holding: 'month 2026-05', content: 'I can not help with that.' })
  await start()
  await waitUntil(() => getStateKind('2026-03') === 'ready')
  await waitUntilIdle()
  const failedState = { kind: 'failed', reason: 'generation_failed', period: { kind: 'month', key: '2026-05' } }
  expect(manager.getQueueState()).toEqual(failedState)
  expect(analysisRequestPolicy.blocked).toBe(false)

  notifyAnalysisCompleted()
  await waitUntilIdle()
  expect(getRequestedMonths()).toEqual(['2026-05', '2026-05', '2026-04', '2026-03'])
  expect(manager.getQueueState()).toEqual(failedState)

  service.reset()
  softDeleteEntry(addDay('2026-05-06', 'Soup.'))
  notifyAnalysisCompleted()
  await waitUntil(() => getStateKind('2026-05') === 'ready')
})

test('pauses the AI if the model refuses several months in a row', async () => {
  for (let month = 1; month < 6; month++) addDay(`2026-0${month}-05`, 'I ran 9 km.')
  service.disturb({ content: 'I can not help with that.' })
  await start()
  await waitUntil(() => analysisRequestPolicy.blocked)
  expect(getRequestedMonths()).toHaveLength(6)

  service.reset()
  analysisRequestPolicy.resume()
  await waitUntil(() => getStateKind('2026-01') === 'ready')
  expect(getRequestedMonths()).toEqual(['2026-05', '2026-04', '2026-03', '2026-02', '2026-01'])
})

test('does not pause the AI again because of the same refused months, even after a restart', async () => {
  for (let month = 1; month < 6; month++) addDay(`2026-0${month}-05`, `In month ${month} I ran 9 km.`)
  for (const month of [3, 4, 5])
    service.disturb({ holding: `month 2026-0${month}`, content: 'I can not help with that.' })
  await start()
  await waitUntil(() => analysisRequestPolicy.blocked)

  async function expectAllTriedAfter(resume: () => unknown) {
    const requestCount = getRequestedMonths().length
    await resume()
    await waitUntil(() => getStateKind('2026-01') === 'ready' && manager.getQueueState().kind === 'failed')
    expect(new Set(getRequestedMonths().slice(requestCount, requestCount + 6))).toEqual(
      new Set(['2026-05', '2026-04', '2026-03']),
    )
    expect(analysisRequestPolicy.blocked).toBe(false)
  }
  await expectAllTriedAfter(() => analysisRequestPolicy.resume())
  await shutdownSynthesisManager()
  await expectAllTriedAfter(start)
})

test('does not pause the AI again if the service always fails for the same months', async () => {
  for (const month of ['01', '02', '03', '04']) addDay(`2026-${month}-05`, `In ${month} I ran 9 km.`)
  const failingMonths = ['04', '03', '02']
  for (const month of failingMonths) service.disturb({ holding: `month 2026-${month}`, status: 500 })
  await start()
  for (const _month of failingMonths) {
    await waitUntil(() => analysisRequestPolicy.blocked)
    analysisRequestPolicy.resume()
  }
  await waitUntil(() => analysisRequestPolicy.blocked || manager.getQueueState().kind === 'failed')
  expect([getStateKind('2026-01'), analysisRequestPolicy.blocked]).toEqual(['ready', false])
})

test('pauses the AI again for a month if its chapter was written after an earlier outage', async () => {
  addDay('2026-05-05', 'I ran 9 km.')
  service.disturb({ status: 503 })
  await start()
  await waitUntil(() => analysisRequestPolicy.blocked)
  service.reset()
  analysisRequestPolicy.resume()
  await waitUntil(() => getStateKind('2026-05') === 'ready')

  service.disturb({ status: 503 })
  softDeleteEntry(addDay('2026-05-06', 'Soup.'))
  notifyAnalysisCompleted()
  await waitUntil(() => analysisRequestPolicy.blocked || manager.getQueueState().kind === 'failed')
  expect(analysisRequestPolicy.blocked).toBe(true)
})

test('pulls the chapters of other devices after an outage before writing any', async () => {
  await start()
  await waitUntilIdle()
  sync.isComplete = false
  setServiceStatus({ hasInternet: false, isSupabaseAvailable: true })
  setServiceStatus({ hasInternet: true, isSupabaseAvailable: true })
  addDay('2026-05-01', 'I swam in the lake.')
  notifyAnalysisCompleted()
  await waitUntilIdle()
  expect(getRequestedMonths()).toEqual([])
  sync.isComplete = true
  notifyAnalysisCompleted()
  await waitUntil(() => getStateKind('2026-05') === 'ready')
})

test('waits for the images of a month, but not for one whose matching failed, and adds that one later', async () => {
  const entry_id = addDay('2026-05-01', 'I swam in the lake.')
  const imageId = addRow('entry_attachments', { entry_id, storage_key: 'lake' })
  await start()
  await waitUntilIdle()
  expect(getRequestedMonths()).toEqual([])
  noteFailedImage(imageId)
  notifyAnalysisCompleted()
  await waitUntil(() => getStateKind('2026-05') === 'ready')
  const source = getImageSource(imageId)
  expect(source && applyImageAnalysis(source, { momentId: null, threadIds: [] })).toBe(true)
  notifyAnalysisCompleted()
  await waitUntil(() => getRequestedMonths().length === 2)
})

test('writes no chapter while days wait for their analysis, and stores nothing of an aborted chapter', async () => {
  addDay('2026-05-01', 'I swam in the lake.')
  aiWorkCoordinator.setAnalysisDemand(true)
  await start()
  await waitUntilIdle()
  expect(getRequestedMonths()).toEqual([])

  aiWorkCoordinator.setAnalysisDemand(false)
  service.disturb({ delayMs: 100 })
  notifyAnalysisCompleted()
  await waitUntil(() => service.log.length === 1)
  await manager.stop()
  await sleep(150)
  expect(getDatabase().prepare('select count(*) from syntheses').pluck().get()).toBe(0)
  expect([manager.getIsGenerating(), manager.getQueueState()]).toEqual([false, { kind: 'idle' }])
})
