/**
 * For tests of background work that asks the AI: an empty journal for each, in a program that is online, and the local service
 * with the log of what it was asked.
 *
 *     const service = await useTestAiWork()
 */

import { afterAll, afterEach, beforeEach, vi } from 'vitest'
import {
  recomputeAppState,
  setDatabaseChecker,
  setHasValidSession,
  setServiceStatus,
} from '#main/app-state/app-state.ts'
import { initUserCache, updateUserCache } from '#main/caches/user-cache.ts'
import { isDatabaseInitialized } from '#main/db/connection.ts'
import { analysisRequestPolicy } from '#services/ai/analysis-policy.ts'
import { type AiProxy, startAiProxy } from './ai-proxy/server.ts'
import { useTestJournal } from './test-journal.ts'

// Its process has a test of its own. Each day starts one, which from source takes seconds of a busy machine.
vi.mock('#main/analysis/moment-preparation.ts', async () => {
  const { prepareMaterialization } = await import('#workers/analysis/prepare-materialization.ts')
  return { prepareMomentsInWorker: prepareMaterialization }
})

export async function useTestAiWork(): Promise<AiProxy> {
  const service = await startAiProxy({ port: 0, keepsLog: true })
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
  // The test's own hooks run before this one, and end its work.
  afterEach(() => {
    analysisRequestPolicy.resume()
    service.reset()
  })
  return service
}
