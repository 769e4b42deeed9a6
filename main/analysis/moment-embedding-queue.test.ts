import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useTestAiWork } from '#dev/test-ai-work.ts'
import { addRow } from '#dev/test-journal.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { setServiceStatus } from '../app-state/app-state.ts'
import { getCurrentUserId, getDatabase } from '../db/connection.ts'
import { softDeleteMoment } from '../db-ops/moments.ts'
import { MomentEmbeddingQueue } from './moment-embedding-queue.ts'

const online = { hasInternet: true, isSupabaseAvailable: true }

const service = await useTestAiWork()
let queue: MomentEmbeddingQueue
let entry_id: string

afterEach(() => queue.stop())
beforeEach(() => {
  queue = new MomentEmbeddingQueue(service.url)
  entry_id = addRow('entries', {})
})
const addMoment = (name: string, date = '2026-03-01') => addRow('moments', { name, date, entry_id })
const readyMoments = () =>
  getDatabase()
    .prepare(
      "select name from moment_embeddings join moments on moments.id = moment_id where status = 'ready' order by name",
    )
    .pluck()
    .all()
const start = () => {
  queue.initialize(getCurrentUserId() ?? '')
  queue.start()
}

test('every moment gets its vector, also one whose vector another model made', async () => {
  const old = addMoment('Old')
  addRow('moment_embeddings', { moment_id: old, model: 'another', status: 'ready', vector: new Uint8Array(8) })
  for (let number = 10; number < 45; number++) addMoment(`M${number}`, '2026-04-01')
  queue.schedule() // for nobody yet
  start()
  await vi.waitFor(() => expect(readyMoments()).toHaveLength(36))
  const asked = service.log.map(({ body }) => (body as { input: string[] }).input)
  expect(asked.map((texts) => texts.length)).toEqual([32, 4])
  expect(asked[0]?.[0]).toBe('search_document: Old\n')
})

test('a vector is kept only for the words that it was made of', async () => {
  const [renamed, deleted] = [addMoment('Renamed'), addMoment('Deleted')]
  addMoment('Same')
  service.disturb({ delayMs: 100, times: 1 })
  start()
  await vi.waitFor(() => expect(service.log).toHaveLength(1))
  getDatabase().prepare("update moments set name = 'New name' where id = ?").run(renamed)
  softDeleteMoment(deleted)
  await vi.waitFor(() => expect(readyMoments()).toEqual(['Same']))
  queue.schedule()
  await vi.waitFor(() => expect(readyMoments()).toEqual(['New name', 'Same']))
})

test('a moment at which the service always fails keeps no other from its vector', async () => {
  for (const name of ['First', 'Fatal', 'Last']) addMoment(name)
  service.disturb({ holding: 'Fatal', status: 500 })
  start()
  await vi.waitFor(() => expect(readyMoments()).toEqual(['First', 'Last']))
  addMoment('Later')
  queue.schedule()
  await vi.waitFor(() => expect(readyMoments()).toEqual(['First', 'Last', 'Later']))
  expect(analysisRequestPolicy.blocked).toBe(false)
})

test('a service that is down is left alone until somebody asks to go on, and a lock stores nothing', async () => {
  for (const name of ['Patient', 'Quiet']) addMoment(name)
  service.disturb({ status: 503, times: 6 })
  start()
  await vi.waitFor(() => expect(analysisRequestPolicy.blocked).toBe(true))
  expect(queue.canRun()).toBe(false)
  service.disturb({ delayMs: 100, times: 1 })
  analysisRequestPolicy.resume()
  await vi.waitFor(() => expect(service.log).toHaveLength(7))
  setServiceStatus({ hasInternet: false, isSupabaseAvailable: false })
  await vi.waitFor(() => expect(service.log[6]?.isGivenUp).toBe(true))
  expect(readyMoments()).toEqual([])
  setServiceStatus(online)
  await vi.waitFor(() => expect(readyMoments()).toEqual(['Patient', 'Quiet']))
})

test('two days that are ready in the same moment both get their vectors', async () => {
  queue.initialize(getCurrentUserId() ?? '')
  addMoment('First')
  const other = addRow('entries', { entry_date: '2026-03-02' })
  addRow('moments', { name: 'Second', entry_id: other })
  for (const id of [entry_id, other]) queue.schedule(id)
  await vi.waitFor(() => expect(readyMoments()).toEqual(['First', 'Second']))
})
