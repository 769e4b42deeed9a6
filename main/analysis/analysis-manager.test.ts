import { setTimeout as sleep } from 'node:timers/promises'
import { afterEach, expect, test, vi } from 'vitest'
import { getAnalysisConfig } from '#config/environment.ts'
import { useTestAiWork } from '#dev/test-ai-work.ts'
import { addRow } from '#dev/test-journal.ts'
import { getCurrentUserId } from '../db/connection.ts'
import { initAnalysisManager, shutdownAnalysisManager } from './analysis-manager.ts'

const sync = vi.hoisted(() => ({ isReady: false, isExchangingRows: () => false }))
vi.mock('../sync/sync-manager.ts', async (original) => ({
  ...(await original<object>()),
  getSyncManager: () => ({ ...sync, ensureSyncedBeforeAnalysis: async () => sync.isReady }),
}))

const service = await useTestAiWork()
afterEach(async () => {
  vi.useRealTimers()
  await shutdownAnalysisManager()
})

/** Only a sync without any gap tells that it is complete, and with a row that can't be sent there is none. */
test('a day that had to wait for a sync is analysed once enough of the journal has come', async () => {
  const entry_date = '2026-03-01'
  addRow('entries', { entry_date, content: '[]', is_finished: true })
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const manager = initAnalysisManager({ ...getAnalysisConfig(), tinfoilProxyUrl: service.url })
  await manager.initialize(getCurrentUserId() ?? '', 'token')
  manager.start()
  const status = () => manager.getEntrySchedulingStatuses([entry_date])[entry_date]?.kind
  await sleep(100)
  expect(status()).toBe('queued')
  sync.isReady = true
  vi.advanceTimersByTime(60_000)
  await vi.waitFor(() => expect(status()).toBe('done'), 20_000)
})
