import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, expect, test, vi } from 'vitest'
import { getAnalysisConfig } from '#config/environment.ts'
import { useTestAiService } from '#dev/test-ai-service.ts'
import { addRow } from '#dev/test-journal.ts'
import { setServiceStatus } from '../app-state/app-state.ts'
import { getCurrentUserId, lockDatabase } from '../db/connection.ts'
import { initAnalysisManager, shutdownAnalysisManager } from './analysis-manager.ts'

const sync = vi.hoisted(() => ({ isReady: false, isExchangingRows: () => false }))
vi.mock('../sync/sync-manager.ts', async (original) => ({
  ...(await original<object>()),
  getSyncManager: () => ({ ...sync, ensureSyncedBeforeAnalysis: async () => sync.isReady }),
}))

const service = await useTestAiService()
afterEach(async () => {
  vi.useRealTimers()
  await shutdownAnalysisManager()
})

/** If the backend rejects a row, no sync ever completes, and `onSyncCompleted` is never called. */
test('analyses a day that had to wait for a sync, once enough rows were pulled', async () => {
  const entry_date = '2026-03-01'
  addRow('entries', { entry_date, content: '[]', is_finished: true })
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const manager = initAnalysisManager({ ...getAnalysisConfig(), tinfoilProxyUrl: service.url })
  await manager.initialize(getCurrentUserId() ?? '')
  manager.start()
  const status = () => manager.getEntrySchedulingStatuses([entry_date])[entry_date]?.kind
  await sleep(100)
  expect(status()).toBe('queued')
  sync.isReady = true
  vi.advanceTimersByTime(60_000)
  await vi.waitFor(() => expect(status()).toBe('done'))
})

test("doesn't analyse a day if the sync that it waits for brings another device's analysis", async () => {
  const entry_date = '2026-03-01'
  const manager = initAnalysisManager({ ...getAnalysisConfig(), tinfoilProxyUrl: service.url })
  await manager.initialize(getCurrentUserId() ?? '')
  manager.start()
  const entry_id = addRow('entries', { entry_date, content: '[]', is_finished: true })
  sync.isReady = true
  expect(manager.scheduleFinishedEntry(entry_id)).toEqual({ scheduled: true, queued: false })
  addRow('entry_analysis', { entry_id, status: 'done', version: 7 })
  await sleep(100)
  expect(manager.getEntrySchedulingStatuses([entry_date])[entry_date]?.kind).toBe('done')
  expect(manager.hasScheduledAnalysisWork()).toBe(false)
})

test('returns the status of the days even if the program was started offline', () => {
  const done = addRow('entries', { entry_date: '2026-03-01', content: '[]', is_finished: true })
  addRow('entry_analysis', { entry_id: done, status: 'done', version: 7 })
  addRow('entries', { entry_date: '2026-03-02', content: '[]', is_finished: true })
  setServiceStatus({ hasInternet: false, isSupabaseAvailable: false })
  // `initialize` hasn't been called, so the manager has no user yet
  const manager = initAnalysisManager(getAnalysisConfig())
  const days = ['2026-03-01', '2026-03-02']
  expect(manager.getEntrySchedulingStatuses(days)).toEqual({
    '2026-03-01': { kind: 'done' },
    '2026-03-02': { kind: 'unavailable', reason: 'offline' },
  })
  lockDatabase()
  expect(manager.getEntrySchedulingStatuses(days)['2026-03-01']).toEqual({ kind: 'no_entry' })
})
