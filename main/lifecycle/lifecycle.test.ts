/*
 * Tests when background workers start and when the version report is sent, as the key, access
 * token, connection and user change. The real app state and user cache drive the code, while the
 * sync manager, the other workers' `initialize` and `fetch` are replaced by stubs that write a
 * line to a shared list. Each step changes the state, then compares the lines added since the last
 * `takeNewCalls`.
 */
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getAnalysisConfig } from '#config/environment.ts'
import { initAnalysisManager } from '../analysis/analysis-manager.ts'
import {
  recomputeAppState,
  setDatabaseChecker,
  setHasValidSession,
  setServiceStatus,
  updateAccessToken,
} from '../app-state/app-state.ts'
import { initUserCache, saveUserCache, updateUserCache } from '../caches/user-cache.ts'
import { clearDEK, setDEK } from '../crypto/unlocked-key.ts'
import { stopBackgroundWork } from '../shutdown/stop-background-work.ts'
import { initSynthesisManager } from '../synthesis/synthesis-manager.ts'
import { setupMetadataReporter, teardownMetadataReporter } from './metadata-report.ts'
import { setupWorkerLifecycle, teardownWorkerLifecycle } from './workers.ts'

/**
 * `vi.mock` factories run before ordinary top-level constants exist. `vi.hoisted` makes the list
 * available to them.
 */
const { calls, recordCall } = vi.hoisted(() => {
  const calls: string[] = []
  return { calls, recordCall: (...words: unknown[]) => void calls.push(words.join(' ')) }
})

vi.mock('../sync/sync-manager.ts', () => {
  const manager = {
    initialize: (user: string, token: string) => recordCall('sync for', user, token),
    updateAccessToken: (token: string) => recordCall('sync token', token),
    stop: () => {},
  }
  // Every call returns the same manager, and the sync-completed subscription does nothing but
  // return an unsubscribe function.
  return { getSyncManager: () => manager, onSyncCompleted: () => () => {} }
})

const account = { user_id: 'ann', email: 'ann@example.org', wrapped_dek: 'w', salt: 's' }
const online = { hasInternet: true, isSupabaseAvailable: true }
const unlock = () => setDEK(Buffer.alloc(32, 1))

async function takeNewCalls() {
  // A timer runs after the pending microtasks, so work started by the last state change can record
  // its calls first.
  await new Promise((later) => setTimeout(later))
  // Empties the list in place, because `recordCall` keeps writing to this same array.
  return calls.splice(0)
}

beforeEach(() => {
  // A new directory for each test keeps files in the home directory from carrying over.
  vi.stubEnv('HOME', mkdtempSync(join(tmpdir(), 'lifecycle-')))
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  initUserCache()
  setDatabaseChecker(() => true)
  clearDEK()
  setHasValidSession(false)
  setHasValidSession(true)
  setServiceStatus(online)
  recomputeAppState()
  // Drop whatever the reset above has recorded.
  calls.length = 0
})
afterEach(() => {
  // Both are torn down after each test, so that their listeners don't react to the state changes
  // of the next one.
  teardownWorkerLifecycle()
  teardownMetadataReporter()
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
})

test('sync, analysis and chapters start once for each user, when the app state allows it', async () => {
  const analysis = initAnalysisManager(getAnalysisConfig())
  const chapters = initSynthesisManager(getAnalysisConfig())
  vi.spyOn(analysis, 'initialize').mockImplementation(async (user) => recordCall('analysis for', user))
  vi.spyOn(chapters, 'initialize').mockImplementation(async (user) => recordCall('chapters for', user))
  setupWorkerLifecycle()
  saveUserCache(account)
  unlock()
  // The user and the key are there, but without an access token nothing starts.
  expect(await takeNewCalls()).toEqual([])

  updateAccessToken('t1')
  expect(await takeNewCalls(), 'only sync runs while the journal is being updated').toEqual([
    'sync token t1',
    'sync for ann t1',
  ])
  // With this version in the cache, the analysis and the chapters may start too. Losing and
  // regaining the backend right after must not start anything twice.
  updateUserCache({ sync_crypto_version: 2 })
  setServiceStatus({ hasInternet: true, isSupabaseAvailable: false })
  setServiceStatus(online)
  expect(await takeNewCalls()).toEqual(['analysis for ann', 'chapters for ann'])

  clearDEK()
  // Wait here, so that the lock is handled before the key returns.
  await takeNewCalls()
  unlock()
  expect(await takeNewCalls(), 'the analysis and the chapters were only paused').toEqual(['sync for ann t1'])

  // Unlike the lock above, this ends the analysis and the chapters, so the next unlock initializes
  // them again.
  await stopBackgroundWork()
  clearDEK()
  await takeNewCalls()
  unlock()
  expect(await takeNewCalls()).toEqual(['sync for ann t1', 'analysis for ann', 'chapters for ann'])

  // The user changes without a lock in between, and all three start for the new user with the
  // unchanged token.
  saveUserCache({ ...account, user_id: 'bea', sync_crypto_version: 2 })
  expect(await takeNewCalls()).toEqual(['sync for bea t1', 'analysis for bea', 'chapters for bea'])
})

test('the version is reported once each time the journal is unlocked, and again after a failure', async () => {
  // The stub reads this variable at each request, so changing it later changes the next response.
  let status = 500
  vi.stubGlobal('fetch', async (url: string, request: { headers: Record<string, string>; body: string }) => {
    recordCall('report', new URL(url).pathname, request.headers.Authorization, 'for', JSON.parse(request.body).user_id)
    return new Response(null, { status })
  })
  setupMetadataReporter()
  saveUserCache({ ...account, sync_crypto_version: 2 })
  updateAccessToken('t1')
  setServiceStatus({ hasInternet: false, isSupabaseAvailable: false })
  unlock()
  // Unlocked with a token, but offline: no request is tried.
  expect(await takeNewCalls()).toEqual([])
  setServiceStatus(online)
  // This attempt gets status 500, so the report still counts as unsent.
  expect(await takeNewCalls()).toEqual(['report /rest/v1/metadata Bearer t1 for ann'])
  status = 201
  // A new token triggers the next attempt, which succeeds with 201. The token after that must not
  // cause another report.
  updateAccessToken('t2')
  expect(await takeNewCalls()).toEqual(['report /rest/v1/metadata Bearer t2 for ann'])
  updateAccessToken('t3')
  expect(await takeNewCalls()).toEqual([])
  clearDEK()
  // The reporter must see the locked state, since that is where it forgets that it has reported.
  await takeNewCalls()
  unlock()
  expect(await takeNewCalls()).toEqual(['report /rest/v1/metadata Bearer t3 for ann'])
})
