/** When sync runs, and what its end means. The worker is played here; what it does is tried elsewhere. */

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
import { clearDEK, setDEK } from '../crypto/held-key.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { initSyncManager, onSyncCompleted, type SyncManager, shutdownSyncManager } from './sync-manager.ts'

interface PlayedRun {
  mode: SyncWorkerInit['mode']
  accessToken: string
  isKilled: boolean
  say(message: FromSyncWorker): void
  end(result: SyncResult, code?: number): Promise<void>
}
const runs: PlayedRun[] = []

vi.mock('../db/connection.ts', async (original) => ({
  ...(await original<object>()),
  isDatabaseInitialized: () => true,
  isDatabaseOpen: () => true,
}))
vi.mock('#shell/workers.ts', () => ({
  startWorker(): WorkerProcess<ToSyncWorker, FromSyncWorker> {
    const listeners: ((message: FromSyncWorker) => void)[] = []
    const say = (message: FromSyncWorker) => {
      for (const listen of listeners) listen(message)
    }
    let exit: (code: number | null) => void = () => {}
    const run = { isKilled: false, say } as PlayedRun
    run.end = async (payload, code = 0) => {
      say({ type: 'result', payload })
      exit(code)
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
        exit = listener
      },
      kill() {
        run.isKilled = true
        exit(null)
      },
    }
  },
}))

const FAILED: SyncResult = { success: false, outcome: 'failed', error: 'no line' }
const DONE: SyncResult = { success: true, outcome: 'success', pullResults: [], pushResults: [] }
const pulled = (...failed: string[]) =>
  SYNC_TABLES.map(({ name: table }): TablePullResult => {
    return { table, status: failed.includes(table) ? 'failed' : 'success', pulled: 0, conflicts: 0, waiting: 0 }
  })
const pushed = (photos: Partial<TablePushResult>): TablePushResult[] => [
  { table: 'entry_attachments', status: 'success', pushed: 0, errors: 0, ...photos },
]
const partial = (pullResults: TablePullResult[], pushResults = pushed({})): SyncResult => {
  return { success: false, outcome: 'partial', pullResults, pushResults }
}

const tokenOf = (sub: string, seconds = 3600) => {
  const claims = { sub, exp: Math.floor(Date.now() / 1000) + seconds, jti: runs.length }
  return `head.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.signature`
}
const online = { hasInternet: true, isSupabaseAvailable: true }
const pass = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)
const latest = () => runs.at(-1) as PlayedRun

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
  getSessionTokenService().setSession(tokenOf('ann'))
  setDEK(Buffer.alloc(32, 1))
  manager = initSyncManager(getSyncConfig())
  manager.initialize('ann', tokenOf('ann'))
  await pass(0)
})
afterEach(() => {
  shutdownSyncManager()
  clearDEK()
  vi.useRealTimers()
  vi.unstubAllEnvs()
})

test('a burst of writes gives one cycle, five seconds after the last, and a quiet journal one a minute or two', async () => {
  await latest().end(DONE)
  for (let write = 0; write < 10; write++) {
    manager.onLocalChange()
    await pass(4)
  }
  expect(runs).toHaveLength(1)
  await pass(2)
  expect(runs).toHaveLength(2)
  manager.onLocalChange()
  await pass(6)
  expect(runs, 'the write waits for the cycle that runs').toHaveLength(2)
  await latest().end(DONE)
  expect(runs).toHaveLength(3)
  await latest().end(DONE)
  await pass(121)
  expect(runs).toHaveLength(4)
})

test('somebody who types holds sync back, but for three minutes at most', async () => {
  await latest().end(DONE)
  manager.notifyWritingActivity('journal')
  manager.onLocalChange()
  await pass(6)
  expect(runs).toHaveLength(1)
  await pass(3)
  expect(runs).toHaveLength(2)
  await latest().end(DONE)
  for (let second = 0; second < 300 && runs.length === 2; second++) {
    manager.notifyWritingActivity('journal')
    if (second % 6 === 0) manager.onLocalChange()
    await pass(1)
  }
  expect(runs).toHaveLength(3)
})

test('a clock that is set back by hours holds up neither words nor news', async () => {
  await latest().end(DONE)
  const setBack = () => vi.setSystemTime(Date.now() - 2 * 3600_000)
  manager.notifyWritingActivity('journal')
  setBack()
  manager.onLocalChange()
  await pass(10)
  expect(runs).toHaveLength(2)
  await latest().end(DONE)
  setBack()
  await pass(121)
  expect(runs).toHaveLength(3)
})

test('whoever wants a cycle while one begins shares it', async () => {
  await latest().end(DONE)
  const results = [manager.forceSync(), manager.forceSync()]
  await pass(0)
  expect(await manager.forceSync()).toMatchObject({ error: 'Sync already in progress' })
  expect(await manager.restoreBeforeUnlock('ann', tokenOf('ann'))).toMatchObject({
    error: 'Sync worker already active',
  })
  await latest().end(DONE)
  expect(await Promise.all(results)).toEqual([DONE, DONE])
  expect(runs).toHaveLength(2)
})

test('a running cycle gets each new token, and one that says it expired is begun again with another', async () => {
  const renewed = tokenOf('ann', 7200)
  manager.updateAccessToken(renewed)
  expect(latest().accessToken).toBe(renewed)
  const fresh = tokenOf('ann', 9000)
  vi.spyOn(getSessionTokenService(), 'refresh').mockResolvedValueOnce({
    type: 'success',
    accessToken: fresh,
    userId: 'ann',
  })
  await latest().end({ ...FAILED, error: 'Remote access failed: JWT expired' })
  expect(runs).toHaveLength(2)
})

test('a running cycle never gets the token of another account', async () => {
  const { accessToken } = latest()
  getSessionTokenService().setSession(tokenOf('bea'))
  manager.updateAccessToken(tokenOf('bea'))
  expect(latest().accessToken).toBe(accessToken)
})

test.each<[string, SyncResult, string, boolean, boolean]>([
  ['succeeds', DONE, 'idle', true, true],
  ['fails', FAILED, 'error', false, false],
  ['misses chats', partial(pulled('chats', 'chat_messages')), 'partial', true, false],
  ['misses moments', partial(pulled('moments')), 'partial', false, false],
  ['leaves photos behind', partial(pulled(), pushed({ isWaitingForPhotos: true })), 'partial', true, true],
])('a cycle that %s', async (_case, result, status, mayAnalyse, mayWriteChapters) => {
  const heard: SyncResult[] = []
  const stop = onSyncCompleted((completed) => heard.push(completed))
  const analysis = manager.ensureSyncedBeforeAnalysis()
  const chapters = manager.ensureSyncedBeforeSynthesis()
  await latest().end(result)
  expect([manager.getStatus(), await analysis, await chapters]).toEqual([status, mayAnalyse, mayWriteChapters])
  expect(heard).toHaveLength(mayWriteChapters ? 1 : 0)
  stop()
})

test('photos go on being sent at once, as long as some arrive', async () => {
  await latest().end(partial(pulled(), pushed({ isWaitingForPhotos: true, pushed: 40 })))
  expect(runs).toHaveLength(2)
  await latest().end(partial(pulled(), pushed({ isWaitingForPhotos: true })))
  expect(runs).toHaveLength(2)
})

test('the analysis does not wait for photos', async () => {
  const answer = manager.ensureSyncedBeforeAnalysis()
  expect(manager.isExchangingRows()).toBe(true)
  latest().say({ type: 'rows-done', pulled: pulled() })
  expect([await answer, manager.isExchangingRows(), manager.getStatus()]).toEqual([true, false, 'syncing'])
  expect(await manager.ensureSyncedBeforeAnalysis()).toBe(true)
})

test('words that are written while somebody waits for a running cycle follow it at once', async () => {
  manager.onLocalChange()
  const waiting = [manager.ensureSyncedBeforeAnalysis(), manager.ensureSyncedBeforeSynthesis()]
  await pass(6)
  await latest().end(DONE)
  expect([await Promise.all(waiting), runs.length]).toEqual([[true, true], 2])

  manager.onLocalChange()
  await pass(6)
  const withStuckPhoto = partial(pulled(), pushed({ isWaitingForPhotos: true }))
  await latest().end(withStuckPhoto)
  expect(runs).toHaveLength(3)
  await latest().end(withStuckPhoto)
  expect(runs, 'nothing was written meanwhile').toHaveLength(3)

  void manager.forceSync()
  await pass(0)
  manager.onLocalChange()
  await pass(6)
  await latest().end(FAILED)
  expect(runs, 'the line is gone').toHaveLength(4)
  setServiceStatus({ ...online, hasInternet: false })
  setServiceStatus(online)
  await pass(0)
  expect(runs).toHaveLength(5)
})

test('after being offline the analysis waits for a new cycle', async () => {
  await latest().end(DONE)
  expect(await manager.ensureSyncedBeforeAnalysis()).toBe(true)
  setServiceStatus({ ...online, hasInternet: false })
  expect(await manager.ensureSyncedBeforeAnalysis()).toBe(false)
  setServiceStatus(online)
  const answer = manager.ensureSyncedBeforeAnalysis()
  await pass(0)
  expect(runs).toHaveLength(2)
  await latest().end(DONE)
  expect(await answer).toBe(true)
})

test('a laptop that has slept asks for news before it analyses a day', async () => {
  await latest().end(DONE)
  expect(await manager.ensureSyncedBeforeAnalysis()).toBe(true)
  vi.setSystemTime(Date.now() + 600_000) // no timer runs meanwhile
  const answer = manager.ensureSyncedBeforeAnalysis()
  await pass(0)
  expect(runs).toHaveLength(2)
  await latest().end(DONE)
  expect(await answer).toBe(true)
  expect(await manager.ensureSyncedBeforeAnalysis()).toBe(true)
  expect(runs).toHaveLength(2)
})

test('what was done elsewhere while a cycle was cut off is asked for before days and chapters are', async () => {
  const begun = manager.ensureSyncedBeforeAnalysis()
  setServiceStatus({ ...online, hasInternet: false })
  setServiceStatus(online)
  const answers = [manager.ensureSyncedBeforeAnalysis(), manager.ensureSyncedBeforeSynthesis()]
  await latest().end(DONE)
  expect([await begun, runs.length]).toEqual([false, 2])
  await latest().end(DONE)
  expect(await Promise.all(answers)).toEqual([true, true])

  void manager.forceSync()
  await pass(0)
  setServiceStatus({ ...online, hasInternet: false })
  await latest().end(DONE)
  setServiceStatus(online)
  const later = [manager.ensureSyncedBeforeAnalysis(), manager.ensureSyncedBeforeSynthesis()]
  await pass(0)
  expect(runs).toHaveLength(4)
  await latest().end(DONE)
  expect(await Promise.all(later)).toEqual([true, true])
})

test('who waits since an outage, or hears of a cycle that it cut off, is answered after the next one', async () => {
  const answers: [string, boolean][] = []
  const ask = (who: string) => void manager.ensureSyncedBeforeAnalysis().then((answer) => answers.push([who, answer]))
  setServiceStatus({ ...online, hasInternet: false })
  setServiceStatus(online)
  ask('waiting')
  onTestFinished(onSyncCompleted(() => ask('told')))
  latest().say({ type: 'rows-done', pulled: pulled() })
  await latest().end(DONE)
  expect([answers, runs.length]).toEqual([[], 2])
  latest().say({ type: 'rows-done', pulled: pulled() })
  await pass(0)
  expect(answers).toEqual([
    ['waiting', true],
    ['told', true],
  ])
})

test('an older journal is updated once, counted, and anew after a failure', async () => {
  await latest().end(DONE)
  updateUserCache({ sync_crypto_version: undefined })
  expect(getAppState().appState).toBe('APP_UPDATING')
  void manager.forceSync()
  await pass(0)
  latest().say({ type: 'progress', processed: 7 })
  expect(getAppState().journalUpdate).toEqual({ status: 'running', processed: 7 })
  await latest().end({ ...DONE, upgradeVerified: true }, 1)
  expect(getAppState().journalUpdate.status, 'its exit says otherwise').toBe('error')
  await pass(300)
  expect(runs, 'only the user tries again').toHaveLength(2)

  void manager.retryJournalUpdate()
  await pass(0)
  expect(runs.map(({ mode }) => mode)).toEqual(['normal', 'upgrade', 'upgrade'])
  await latest().end({ ...DONE, upgradeVerified: true })
  expect([getAppState().appState, loadUserCache()?.sync_crypto_version]).toEqual(['APP_UNLOCKED', 2])
  expect(latest().mode, 'photos follow').toBe('normal')
})

test('the update ends when the line does, or when the user would rather write', async () => {
  await latest().end(DONE)
  updateUserCache({ sync_crypto_version: undefined })
  void manager.forceSync()
  await pass(0)
  manager.continueOfflineDuringUpdate()
  expect([latest().isKilled, getAppState().appState]).toEqual([true, 'APP_UNLOCKED'])
  expect(await manager.forceSync()).toMatchObject({ success: false })
  expect(manager.getStatus(), 'nothing is synced until the next unlock').toBe('partial')

  void manager.retryJournalUpdate()
  await pass(0)
  setServiceStatus({ ...online, isSupabaseAvailable: false })
  expect([latest().isKilled, getAppState().appState, manager.getStatus()]).toEqual([true, 'APP_UNLOCKED', 'idle'])
})

test('while the user has to sign in again, nothing passes for synced', async () => {
  await latest().end(DONE)
  setHasValidSession(false)
  expect(manager.getStatus()).toBe('partial')
  setHasValidSession(true, tokenOf('ann'))
  expect(manager.getStatus()).toBe('idle')
})

test('the first update of a new device goes on when the line is back', async () => {
  await latest().end(DONE)
  setFirstSyncChecker(() => false)
  onTestFinished(() => setFirstSyncChecker(() => true))
  updateUserCache({ sync_crypto_version: undefined })
  void manager.forceSync()
  await pass(0)
  setServiceStatus({ ...online, isSupabaseAvailable: false })
  expect([latest().isKilled, getAppState().appState]).toEqual([true, 'APP_UNLOCKED'])
  setServiceStatus(online)
  await pass(0)
  expect([runs.length, latest().mode, getAppState().appState]).toEqual([3, 'upgrade', 'APP_UPDATING'])
})

test('nothing is sent for another account, without a key, or with a token that has expired', async () => {
  await latest().end(DONE)
  getSessionTokenService().setSession(tokenOf('bea'))
  expect(await manager.forceSync()).toMatchObject({ error: 'Authenticated account mismatch' })
  expect(manager.getStatus(), 'nothing passes for synced').toBe('error')
  manager.stop()
  getSessionTokenService().setSession(tokenOf('ann'))
  expect(await manager.restoreBeforeUnlock('ann', tokenOf('ann', -1))).toMatchObject({ error: 'Access token expired' })
  clearDEK()
  recomputeAppState()
  const locked = { error: 'Database not initialized or encryption locked' }
  expect(await manager.restoreBeforeUnlock('ann', tokenOf('ann'))).toMatchObject(locked)
  expect(runs).toHaveLength(1)
})

test('a cycle that was refused for its token begins with the next one', async () => {
  await latest().end(DONE)
  const expired = tokenOf('ann', -1)
  getSessionTokenService().setSession(expired)
  manager.updateAccessToken(expired)
  manager.onLocalChange()
  await pass(6)
  expect([runs.length, manager.getStatus()]).toEqual([1, 'error'])
  getSessionTokenService().setSession(tokenOf('ann'))
  manager.updateAccessToken(tokenOf('ann'))
  await pass(0)
  expect([runs.length, manager.getStatus()]).toEqual([2, 'syncing'])
})
