/** Tests when sync cycles run, and what follows from their results. The worker is a fake. It has its own tests. */

import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { getSyncConfig } from '#config/environment.ts'
import type {
  FromSyncWorker,
  SyncResult,
  SyncWorkerInit,
  TablePullResult,
  TablePushResult,
  ToSyncWorker,
} from '#services/sync/worker-messages.ts'
import { SYNC_TABLES } from '#shared/sync-tables.ts'
import type { WorkerProcess } from '#shell/workers.ts'
import {
  getAppState,
  recomputeAppState,
  setDatabaseChecker,
  setFirstSyncChecker,
  setHasValidSession,
  setServiceStatus,
} from '../app-state/app-state.ts'
import { initUserCache, loadUserCache, saveUserCache, updateUserCache } from '../caches/user-cache.ts'
import { clearDEK, setDEK } from '../crypto/unlocked-key.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { initSyncManager, onSyncCompleted, type SyncManager, shutdownSyncManager } from './sync-manager.ts'

interface FakeRun {
  mode: SyncWorkerInit['mode']
  accessToken: string
  isKilled: boolean
  send(message: FromSyncWorker): void
  end(result: SyncResult, code?: number): Promise<void>
}
const runs: FakeRun[] = []

vi.mock('../db/connection.ts', async (original) => ({
  ...(await original<object>()),
  isDatabaseInitialized: () => true,
  isDatabaseOpen: () => true,
}))
vi.mock('#shell/workers.ts', () => ({
  startWorker(): WorkerProcess<ToSyncWorker, FromSyncWorker> {
    const listeners: ((message: FromSyncWorker) => void)[] = []
    const sendToManager = (message: FromSyncWorker) => {
      for (const listener of listeners) listener(message)
    }
    let notifyExit: (code: number | null) => void = () => {}
    const run = { isKilled: false, send: sendToManager } as FakeRun
    run.end = async (payload, code = 0) => {
      sendToManager({ type: 'result', payload })
      notifyExit(code)
      await vi.advanceTimersByTimeAsync(1)
    }
    return {
      pid: 1,
      postMessage(message) {
        if (message.type === 'start') runs.push(Object.assign(run, message.payload))
        if (message.type === 'token') run.accessToken = message.accessToken
        return true
      },
      onMessage: (listener) => void listeners.push(listener),
      onExit(listener) {
        notifyExit = listener
      },
      kill() {
        run.isKilled = true
        notifyExit(null)
      },
    }
  },
}))

const FAILED: SyncResult = { success: false, outcome: 'failed', error: 'no connection' }
const DONE: SyncResult = { success: true, outcome: 'success', pullResults: [], pushResults: [] }
const createPullResults = (...failed: string[]) =>
  SYNC_TABLES.map(({ name: table }): TablePullResult => {
    return { table, status: failed.includes(table) ? 'failed' : 'success', pulled: 0, conflicts: 0, waiting: 0 }
  })
const createPushResults = (imageResult: Partial<TablePushResult>): TablePushResult[] => [
  { table: 'entry_attachments', status: 'success', pushed: 0, errors: 0, ...imageResult },
]
const createPartialResult = (pullResults: TablePullResult[], pushResults = createPushResults({})): SyncResult => {
  return { success: false, outcome: 'partial', pullResults, pushResults }
}

const createToken = (userId: string, validSeconds = 3600) => {
  const claims = { sub: userId, exp: Math.floor(Date.now() / 1000) + validSeconds, jti: runs.length }
  return `head.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.signature`
}
const online = { hasInternet: true, isSupabaseAvailable: true }
const passSeconds = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)
const latestRun = () => runs.at(-1) as FakeRun

let manager: SyncManager

beforeEach(async () => {
  vi.useFakeTimers()
  vi.stubEnv('HOME', mkdtempSync(join(tmpdir(), 'sync-')))
  for (const method of ['log', 'warn', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  runs.length = 0
  initUserCache()
  setDatabaseChecker(() => true)
  saveUserCache({ user_id: 'ann', email: '', wrapped_dek: 'w', salt: 's', sync_crypto_version: 2 })
  setServiceStatus(online)
  getSessionTokenService().setSession(createToken('ann'))
  setDEK(Buffer.alloc(32, 1))
  manager = initSyncManager(getSyncConfig())
  manager.initialize('ann', createToken('ann'))
  await passSeconds(0)
})
afterEach(() => {
  shutdownSyncManager()
  clearDEK()
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

test('starts one cycle five seconds after the last of several writes, and otherwise one every minute or two', async () => {
  await latestRun().end(DONE)
  for (let write = 0; write < 10; write++) {
    manager.onLocalChange()
    await passSeconds(4)
  }
  expect(runs).toHaveLength(1)
  await passSeconds(2)
  expect(runs).toHaveLength(2)
  manager.onLocalChange()
  await passSeconds(6)
  expect(runs, 'the write waits for the running cycle').toHaveLength(2)
  await latestRun().end(DONE)
  expect(runs).toHaveLength(3)
  await latestRun().end(DONE)
  await passSeconds(121)
  expect(runs).toHaveLength(4)
})

test('delays sync while the user is typing, for three minutes at most', async () => {
  await latestRun().end(DONE)
  manager.notifyWritingActivity('journal')
  manager.onLocalChange()
  await passSeconds(6)
  expect(runs).toHaveLength(1)
  await passSeconds(3)
  expect(runs).toHaveLength(2)
  await latestRun().end(DONE)
  for (let second = 0; second < 300 && runs.length === 2; second++) {
    manager.notifyWritingActivity('journal')
    if (second % 6 === 0) manager.onLocalChange()
    await passSeconds(1)
  }
  expect(runs).toHaveLength(3)
})

test('syncs on time even if the clock is set back by hours', async () => {
  await latestRun().end(DONE)
  const setBack = () => vi.setSystemTime(Date.now() - 2 * 3600_000)
  manager.notifyWritingActivity('journal')
  setBack()
  manager.onLocalChange()
  await passSeconds(10)
  expect(runs).toHaveLength(2)
  await latestRun().end(DONE)
  setBack()
  await passSeconds(121)
  expect(runs).toHaveLength(3)
})

test('starts only one cycle for several requests at once', async () => {
  await latestRun().end(DONE)
  const results = [manager.forceSync(), manager.forceSync()]
  await passSeconds(0)
  expect(await manager.forceSync()).toMatchObject({ error: 'Sync already in progress' })
  expect(await manager.restoreBeforeUnlock('ann', createToken('ann'))).toMatchObject({
    error: 'Sync worker already active',
  })
  await latestRun().end(DONE)
  expect(await Promise.all(results)).toEqual([DONE, DONE])
  expect(runs).toHaveLength(2)
})

test('gives new tokens to the running cycle, and repeats a cycle whose token has expired', async () => {
  const renewed = createToken('ann', 7200)
  manager.updateAccessToken(renewed)
  expect(latestRun().accessToken).toBe(renewed)
  const fresh = createToken('ann', 9000)
  vi.spyOn(getSessionTokenService(), 'refresh').mockResolvedValueOnce({
    type: 'success',
    accessToken: fresh,
    userId: 'ann',
  })
  await latestRun().end({ ...FAILED, error: 'Remote access failed: JWT expired' })
  expect(runs).toHaveLength(2)
})

test('never gives a running cycle the token of another account', async () => {
  const { accessToken } = latestRun()
  getSessionTokenService().setSession(createToken('bea'))
  manager.updateAccessToken(createToken('bea'))
  expect(latestRun().accessToken).toBe(accessToken)
})

test.each<[string, SyncResult, string, boolean, boolean]>([
  ['succeeds', DONE, 'idle', true, true],
  ['fails', FAILED, 'error', false, false],
  ['could not pull chats', createPartialResult(createPullResults('chats', 'chat_messages')), 'partial', true, false],
  ['could not pull moments', createPartialResult(createPullResults('moments')), 'partial', false, false],
  [
    'has not uploaded all images',
    createPartialResult(createPullResults(), createPushResults({ isWaitingForImages: true })),
    'partial',
    true,
    true,
  ],
])(
  'reports the right status and readiness after a cycle that %s',
  async (_case, result, status, canAnalyse, canWriteChapters) => {
    const completed: SyncResult[] = []
    const stop = onSyncCompleted((result) => completed.push(result))
    const analysis = manager.ensureSyncedBeforeAnalysis()
    const chapters = manager.ensureSyncedBeforeSynthesis()
    await latestRun().end(result)
    expect([manager.getStatus(), await analysis, await chapters]).toEqual([status, canAnalyse, canWriteChapters])
    expect(completed).toHaveLength(canWriteChapters ? 1 : 0)
    stop()
  },
)

test('starts the next cycle at once as long as images can be uploaded', async () => {
  await latestRun().end(
    createPartialResult(createPullResults(), createPushResults({ isWaitingForImages: true, pushed: 40 })),
  )
  expect(runs).toHaveLength(2)
  await latestRun().end(createPartialResult(createPullResults(), createPushResults({ isWaitingForImages: true })))
  expect(runs).toHaveLength(2)
})

test('does not let the analysis wait for images', async () => {
  const canAnalyse = manager.ensureSyncedBeforeAnalysis()
  expect(manager.isExchangingRows()).toBe(true)
  latestRun().send({ type: 'rows-done', pulled: createPullResults() })
  expect([await canAnalyse, manager.isExchangingRows(), manager.getStatus()]).toEqual([true, false, 'syncing'])
  expect(await manager.ensureSyncedBeforeAnalysis()).toBe(true)
})

test('starts another cycle at once for text that was written during the last one', async () => {
  manager.onLocalChange()
  const waiting = [manager.ensureSyncedBeforeAnalysis(), manager.ensureSyncedBeforeSynthesis()]
  await passSeconds(6)
  await latestRun().end(DONE)
  expect([await Promise.all(waiting), runs.length]).toEqual([[true, true], 2])

  manager.onLocalChange()
  await passSeconds(6)
  const withFailedImage = createPartialResult(createPullResults(), createPushResults({ isWaitingForImages: true }))
  await latestRun().end(withFailedImage)
  expect(runs).toHaveLength(3)
  await latestRun().end(withFailedImage)
  expect(runs, 'nothing was written during this cycle').toHaveLength(3)

  void manager.forceSync()
  await passSeconds(0)
  manager.onLocalChange()
  await passSeconds(6)
  await latestRun().end(FAILED)
  expect(runs, 'the connection is lost').toHaveLength(4)
  setServiceStatus({ ...online, hasInternet: false })
  setServiceStatus(online)
  await passSeconds(0)
  expect(runs).toHaveLength(5)
})

test('lets the analysis wait for a new cycle after being offline', async () => {
  await latestRun().end(DONE)
  expect(await manager.ensureSyncedBeforeAnalysis()).toBe(true)
  setServiceStatus({ ...online, hasInternet: false })
  expect(await manager.ensureSyncedBeforeAnalysis()).toBe(false)
  setServiceStatus(online)
  const canAnalyse = manager.ensureSyncedBeforeAnalysis()
  await passSeconds(0)
  expect(runs).toHaveLength(2)
  await latestRun().end(DONE)
  expect(await canAnalyse).toBe(true)
})

test('syncs before the analysis of a day if the computer has been asleep', async () => {
  await latestRun().end(DONE)
  expect(await manager.ensureSyncedBeforeAnalysis()).toBe(true)
  vi.setSystemTime(Date.now() + 600_000) // no timer fires while a computer sleeps
  const canAnalyse = manager.ensureSyncedBeforeAnalysis()
  await passSeconds(0)
  expect(runs).toHaveLength(2)
  await latestRun().end(DONE)
  expect(await canAnalyse).toBe(true)
  expect(await manager.ensureSyncedBeforeAnalysis()).toBe(true)
  expect(runs).toHaveLength(2)
})

test('syncs again before analysis and chapters if the connection was lost during the last cycle', async () => {
  const requestedBefore = manager.ensureSyncedBeforeAnalysis()
  setServiceStatus({ ...online, hasInternet: false })
  setServiceStatus(online)
  const requestedAfter = [manager.ensureSyncedBeforeAnalysis(), manager.ensureSyncedBeforeSynthesis()]
  await latestRun().end(DONE)
  expect([await requestedBefore, runs.length]).toEqual([false, 2])
  await latestRun().end(DONE)
  expect(await Promise.all(requestedAfter)).toEqual([true, true])

  void manager.forceSync()
  await passSeconds(0)
  setServiceStatus({ ...online, hasInternet: false })
  await latestRun().end(DONE)
  setServiceStatus(online)
  const later = [manager.ensureSyncedBeforeAnalysis(), manager.ensureSyncedBeforeSynthesis()]
  await passSeconds(0)
  expect(runs).toHaveLength(4)
  await latestRun().end(DONE)
  expect(await Promise.all(later)).toEqual([true, true])
})

test('lets analyses that are requested during or after an interrupted cycle wait for the next one', async () => {
  const responses: [string, boolean][] = []
  const requestAnalysis = (time: string) =>
    void manager.ensureSyncedBeforeAnalysis().then((canAnalyse) => responses.push([time, canAnalyse]))
  setServiceStatus({ ...online, hasInternet: false })
  setServiceStatus(online)
  requestAnalysis('during')
  onTestFinished(onSyncCompleted(() => requestAnalysis('after')))
  latestRun().send({ type: 'rows-done', pulled: createPullResults() })
  await latestRun().end(DONE)
  expect([responses, runs.length]).toEqual([[], 2])
  latestRun().send({ type: 'rows-done', pulled: createPullResults() })
  await passSeconds(0)
  expect(responses).toEqual([
    ['during', true],
    ['after', true],
  ])
})

test('updates an older journal once, reports the progress, and tries again after a failure', async () => {
  await latestRun().end(DONE)
  updateUserCache({ sync_crypto_version: undefined })
  expect(getAppState().appState).toBe('APP_UPDATING')
  void manager.forceSync()
  await passSeconds(0)
  latestRun().send({ type: 'progress', processed: 7 })
  expect(getAppState().journalUpdate).toEqual({ status: 'running', processed: 7 })
  await latestRun().end({ ...DONE, upgradeVerified: true }, 1)
  expect(getAppState().journalUpdate.status, 'the exit code means that it failed').toBe('error')
  await passSeconds(300)
  expect(runs, 'only the user can start it again').toHaveLength(2)

  void manager.retryJournalUpdate()
  await passSeconds(0)
  expect(runs.map(({ mode }) => mode)).toEqual(['normal', 'upgrade', 'upgrade'])
  await latestRun().end({ ...DONE, upgradeVerified: true })
  expect([getAppState().appState, loadUserCache()?.sync_crypto_version]).toEqual(['APP_UNLOCKED', 2])
  expect(latestRun().mode, 'a normal cycle follows for the images').toBe('normal')
})

test('cancels the update when the connection is lost, or when the user wants to write', async () => {
  await latestRun().end(DONE)
  updateUserCache({ sync_crypto_version: undefined })
  void manager.forceSync()
  await passSeconds(0)
  manager.continueOfflineDuringUpdate()
  expect([latestRun().isKilled, getAppState().appState]).toEqual([true, 'APP_UNLOCKED'])
  expect(await manager.forceSync()).toMatchObject({ success: false })
  expect(manager.getStatus(), 'nothing is synced until the next unlock').toBe('partial')

  void manager.retryJournalUpdate()
  await passSeconds(0)
  setServiceStatus({ ...online, isSupabaseAvailable: false })
  expect([latestRun().isKilled, getAppState().appState, manager.getStatus()]).toEqual([true, 'APP_UNLOCKED', 'idle'])
})

test('does not show the journal as synced while the user has to sign in again', async () => {
  await latestRun().end(DONE)
  setHasValidSession(false)
  expect(manager.getStatus()).toBe('partial')
  setHasValidSession(true, createToken('ann'))
  expect(manager.getStatus()).toBe('idle')
})

test('starts the first update of a new device again when the connection is back', async () => {
  await latestRun().end(DONE)
  setFirstSyncChecker(() => false)
  onTestFinished(() => setFirstSyncChecker(() => true))
  updateUserCache({ sync_crypto_version: undefined })
  void manager.forceSync()
  await passSeconds(0)
  setServiceStatus({ ...online, isSupabaseAvailable: false })
  expect([latestRun().isKilled, getAppState().appState]).toEqual([true, 'APP_UNLOCKED'])
  setServiceStatus(online)
  await passSeconds(0)
  expect([runs.length, latestRun().mode, getAppState().appState]).toEqual([3, 'upgrade', 'APP_UPDATING'])
})

test('refuses to sync for another account, without a key, or with an expired token', async () => {
  await latestRun().end(DONE)
  getSessionTokenService().setSession(createToken('bea'))
  expect(await manager.forceSync()).toMatchObject({ error: 'Authenticated account mismatch' })
  expect(manager.getStatus(), 'the journal must not look synced').toBe('error')
  manager.stop()
  getSessionTokenService().setSession(createToken('ann'))
  expect(await manager.restoreBeforeUnlock('ann', createToken('ann', -1))).toMatchObject({
    error: 'Access token expired',
  })
  clearDEK()
  recomputeAppState()
  const locked = { error: 'Database not initialized or encryption locked' }
  expect(await manager.restoreBeforeUnlock('ann', createToken('ann'))).toMatchObject(locked)
  expect(runs).toHaveLength(1)
})

test('starts a cycle that was refused for its expired token once there is a new one', async () => {
  await latestRun().end(DONE)
  const expired = createToken('ann', -1)
  getSessionTokenService().setSession(expired)
  manager.updateAccessToken(expired)
  manager.onLocalChange()
  await passSeconds(6)
  expect([runs.length, manager.getStatus()]).toEqual([1, 'error'])
  getSessionTokenService().setSession(createToken('ann'))
  manager.updateAccessToken(createToken('ann'))
  await passSeconds(0)
  expect([runs.length, manager.getStatus()]).toEqual([2, 'syncing'])
})
