/**
 * Prepares tests of background work that uses the AI:
 *
 *     const service = await useTestAiService()
 *
 * Each test begins with an empty journal in a program that is online. `service` is the local AI service, which keeps a
 * log of its requests.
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

// Prepare moments in the process of the test, and not in a worker. Starting a worker for each analysed day would take
// seconds on a busy machine. The worker has a test of its own.
vi.mock('#main/analysis/moment-preparation.ts', async () => {
  const { prepareMaterialization } = await import('#workers/analysis/prepare-materialization.ts')
  return { prepareMomentsInWorker: prepareMaterialization }
})

export async function useTestAiService(): Promise<AiProxy> {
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
  // The test file's own `afterEach` has already stopped all background work, because Vitest runs it before this one.
  afterEach(() => {
    analysisRequestPolicy.resume()
    service.reset()
  })
  return service
}
