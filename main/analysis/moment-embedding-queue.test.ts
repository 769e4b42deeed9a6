import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useTestAiService } from '#dev/test-ai-service.ts'
import { addRow } from '#dev/test-journal.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { setServiceStatus } from '../app-state/app-state.ts'
import { getCurrentUserId, getDatabase } from '../db/connection.ts'
import { softDeleteMoment } from '../db-ops/moments.ts'
import { MomentEmbeddingQueue } from './moment-embedding-queue.ts'

const ONLINE = { hasInternet: true, isSupabaseAvailable: true }

const service = await useTestAiService()
let queue: MomentEmbeddingQueue
let entry_id: string

afterEach(() => queue.stop())
beforeEach(() => {
  queue = new MomentEmbeddingQueue(service.url)
  entry_id = addRow('entries', {})
})
const addMoment = (name: string, date = '2026-03-01') => addRow('moments', { name, date, entry_id })
const getEmbeddedMoments = () =>
  getDatabase()
    .prepare(
      "select name from moment_embeddings join moments on moments.id = moment_id where status = 'ready' order by name",
    )
    .pluck()
    .all()
const startQueue = () => {
  queue.initialize(getCurrentUserId() ?? '')
  queue.start()
}

test('embeds all moments, including one whose vector is from another model', async () => {
  const oldMomentId = addMoment('Old')
  addRow('moment_embeddings', { moment_id: oldMomentId, model: 'another', status: 'ready', vector: new Uint8Array(8) })
  for (let number = 10; number < 45; number++) addMoment(`M${number}`, '2026-04-01')
  queue.schedule() // does nothing, because the queue has no user yet
  startQueue()
  await vi.waitFor(() => expect(getEmbeddedMoments()).toHaveLength(36))
  const requestedTexts = service.log.map(({ body }) => (body as { input: string[] }).input)
  expect(requestedTexts.map((texts) => texts.length)).toEqual([32, 4])
  expect(requestedTexts[0]?.[0]).toBe('search_document: Old\n')
})

test('drops a vector if its moment was renamed or deleted during the request', async () => {
  const [renamed, deleted] = [addMoment('Renamed'), addMoment('Deleted')]
  addMoment('Same')
  service.disturb({ delayMs: 100, times: 1 })
  startQueue()
  await vi.waitFor(() => expect(service.log).toHaveLength(1))
  getDatabase().prepare("update moments set name = 'New name' where id = ?").run(renamed)
  softDeleteMoment(deleted)
  await vi.waitFor(() => expect(getEmbeddedMoments()).toEqual(['Same']))
  queue.schedule()
  await vi.waitFor(() => expect(getEmbeddedMoments()).toEqual(['New name', 'Same']))
})

test('embeds the other moments if the service always fails at one', async () => {
  for (const name of ['First', 'Fatal', 'Last']) addMoment(name)
  service.disturb({ holding: 'Fatal', status: 500 })
  startQueue()
  await vi.waitFor(() => expect(getEmbeddedMoments()).toEqual(['First', 'Last']))
  addMoment('Later')
  queue.schedule()
  await vi.waitFor(() => expect(getEmbeddedMoments()).toEqual(['First', 'Last', 'Later']))
  expect(analysisRequestPolicy.blocked).toBe(false)
})

test('sends no requests during a pause, and aborts the running one when the service becomes unavailable', async () => {
  for (const name of ['Patient', 'Quiet']) addMoment(name)
  service.disturb({ status: 503, times: 6 })
  startQueue()
  await vi.waitFor(() => expect(analysisRequestPolicy.blocked).toBe(true))
  expect(queue.canRun()).toBe(false)
  service.disturb({ delayMs: 100, times: 1 })
  analysisRequestPolicy.resume()
  await vi.waitFor(() => expect(service.log).toHaveLength(7))
  setServiceStatus({ hasInternet: false, isSupabaseAvailable: false })
  await vi.waitFor(() => expect(service.log[6]?.isGivenUp).toBe(true))
  expect(getEmbeddedMoments()).toEqual([])
  setServiceStatus(ONLINE)
  await vi.waitFor(() => expect(getEmbeddedMoments()).toEqual(['Patient', 'Quiet']))
})

test('embeds the moments of two days that are scheduled at the same time', async () => {
  queue.initialize(getCurrentUserId() ?? '')
  addMoment('First')
  const other = addRow('entries', { entry_date: '2026-03-02' })
  addRow('moments', { name: 'Second', entry_id: other })
  for (const id of [entry_id, other]) queue.schedule(id)
  await vi.waitFor(() => expect(getEmbeddedMoments()).toEqual(['First', 'Second']))
})
