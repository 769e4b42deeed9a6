/** Finished days on their whole way, through the real client and the local AI service. */
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { getAnalysisConfig } from '#config/environment.ts'
import { type AiProxy, startAiProxy } from '#dev/ai-proxy/server.ts'
import { addRow, useTestJournal } from '#dev/test-journal.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import type { EntrySchedulingStatus } from '#shared/analysis.ts'
import { stripMomentThreadLinksFromMarkdown } from '#shared/moment-thread-links.ts'
import { recomputeAppState, setDatabaseChecker, setHasValidSession, setServiceStatus } from '../app-state/app-state.ts'
import { initUserCache, updateUserCache } from '../caches/user-cache.ts'
import { db, getCurrentUserId, isDatabaseInitialized } from '../db/connection.ts'
import { type AnalysisManager, initAnalysisManager, shutdownAnalysisManager } from './analysis-manager.ts'

let service: AiProxy
let manager: AnalysisManager

beforeAll(async () => {
  service = await startAiProxy({ port: 0, keepsLog: true })
})
afterAll(() => service.close())

useTestJournal()

beforeEach(() => {
  initUserCache()
  updateUserCache({ sync_crypto_version: 2 })
  setDatabaseChecker(isDatabaseInitialized)
  setHasValidSession(true, 'token')
  setServiceStatus({ hasInternet: true, isSupabaseAvailable: true })
  recomputeAppState()
})
afterEach(async () => {
  await shutdownAnalysisManager()
  analysisRequestPolicy.resume()
  service.reset()
})

async function start() {
  manager = initAnalysisManager({ ...getAnalysisConfig(), tinfoilProxyUrl: service.url })
  await manager.initialize(getCurrentUserId() ?? '', 'token')
  manager.start()
}

const finishedDay = (entry_date: string, ...paragraphs: string[]) => {
  const content = paragraphs.map((text) => ({ type: 'paragraph', content: [{ type: 'text', text, styles: {} }] }))
  return addRow('entries', { entry_date, content: JSON.stringify(content), is_finished: true })
}

const rows = (sql: string, ...values: unknown[]) =>
  db()
    .prepare(sql)
    .raw()
    .all(...values)
const kindsOf = (...days: string[]) => {
  const statuses = manager.getEntrySchedulingStatuses(days) as Record<string, EntrySchedulingStatus>
  return days.map((day) => statuses[day]?.kind)
}
const isQuiet = () =>
  vi.waitFor(
    () => {
      expect(manager.hasScheduledAnalysisWork() || manager.getAuxiliaryJobCount() > 0).toBe(false)
    },
    { timeout: 60_000, interval: 50 },
  )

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
  expect(rows('select name, type, summary is not null from threads order by name')).toEqual([
    ['Ana', 'RELATIONSHIP', 1],
    ['Piano', 'INTEREST', 1],
  ])
  expect(rows('select distinct enrichment_status from moments')).toEqual([['enriched']])
})
