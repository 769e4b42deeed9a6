import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { AppStateSnapshot, ServiceStatus } from '#shared/app-state.ts'
import { createOnboardingCache, initOnboardingCache } from '../caches/onboarding-cache.ts'
import { initUserCache, saveUserCache, type UserCache, updateUserCache } from '../caches/user-cache.ts'
import { getReflectionTurnManager } from '../chat/turn-manager.ts'
import { clearDEK, isUnlocked, setDEK } from '../crypto/unlocked-key.ts'
import { receiveMessage } from '../ipc/messages.ts'
import { registerNoticeWindow } from '../ipc/notices.ts'
import { getSessionTokenService } from '../session/session-tokens.ts'
import {
  getAppState,
  onAppStateChanged,
  recomputeAppState,
  setDatabaseChecker,
  setFirstSyncChecker,
  setHasValidSession,
  setServiceStatus,
  updateAccessToken,
} from './app-state.ts'
import { clearAllData } from './clear-all-data.ts'
import { setJournalUpdateState } from './journal-update.ts'

const sentStates: AppStateSnapshot[] = []
const online = { hasInternet: true, isSupabaseAvailable: true }
const offline = { hasInternet: false, isSupabaseAvailable: false }
const account = { user_id: 'u', email: 'u@example.org', wrapped_dek: 'w', salt: 's' }

const unlock = () => setDEK(Buffer.alloc(32, 1))
const state = () => getAppState().appState

beforeAll(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  initUserCache()
  initOnboardingCache()
  setDatabaseChecker(() => true)
  registerNoticeWindow({
    isDestroyed: false,
    send: (_channel, snapshot) => sentStates.push(snapshot as AppStateSnapshot),
  })
})
beforeEach(() => {
  vi.stubEnv('HOME', mkdtempSync(join(tmpdir(), 'state-')))
  clearDEK()
  setHasValidSession(true)
  setServiceStatus(online)
  recomputeAppState()
  sentStates.length = 0
})
afterEach(() => void vi.unstubAllEnvs())

const ALL = { canUseAuth: true, canUseOnboarding: true, canUseSync: true, canUseAI: true }
const NONE = { canUseAuth: false, canUseOnboarding: false, canUseSync: false, canUseAI: false }
const current = { ...account, sync_crypto_version: 2 }

interface Setup {
  cache?: UserCache
  unlocked?: boolean
  /** The id of the user who has begun the onboarding on this device. */
  onboarding?: string
  session?: boolean
  service?: ServiceStatus
}

const backendDown = { hasInternet: true, isSupabaseAvailable: false }

test.each<[string, object, Setup]>([
  ['NO_USER', ALL, {}],
  ['NO_USER', ALL, { onboarding: 'u', session: false }],
  ['BLOCKED_REQUIRES_INTERNET', NONE, { service: offline }],
  ['BLOCKED_REQUIRES_SERVER', NONE, { service: backendDown }],
  ['BLOCKED_REQUIRES_INTERNET', NONE, { onboarding: 'u', service: offline }],
  ['ONBOARDING_IN_PROGRESS', ALL, { onboarding: 'u' }],
  ['ONBOARDING_IN_PROGRESS', ALL, { cache: current, unlocked: true, onboarding: 'u' }],
  // Even offline, the page must go on showing the recovery phrase.
  ['ONBOARDING_IN_PROGRESS', NONE, { cache: current, unlocked: true, onboarding: 'u', service: offline }],
  ['ONBOARDING_IN_PROGRESS', ALL, { cache: current, unlocked: true, onboarding: 'u', session: false }],
  ['APP_LOCKED', ALL, { cache: current, onboarding: 'somebody else' }],
  ['APP_LOCKED', ALL, { cache: current, session: false }],
  ['APP_LOCKED', NONE, { cache: current, service: offline }],
  ['APP_UPDATING', { ...ALL, canUseAI: false }, { cache: account, unlocked: true }],
  ['APP_UNLOCKED', ALL, { cache: current, unlocked: true }],
  ['APP_UNLOCKED', NONE, { cache: current, unlocked: true, service: offline }],
  ['APP_UNLOCKED_NEEDS_REAUTH', ALL, { cache: current, unlocked: true, session: false }],
  ['APP_UNLOCKED', NONE, { cache: current, unlocked: true, session: false, service: offline }],
])('the state is %s, with %j, for %j', (appState, capabilities, setup) => {
  const { cache, unlocked, onboarding, session = true, service = online } = setup
  if (cache) saveUserCache(cache)
  if (unlocked) unlock()
  if (onboarding) createOnboardingCache(onboarding, 'u@example.org')
  setHasValidSession(session)
  setServiceStatus(service)
  expect(getAppState()).toMatchObject({ appState, capabilities })
})

test('a deferred journal update no longer blocks the journal until the next unlock', () => {
  saveUserCache(account)
  unlock()
  setServiceStatus(offline)
  setServiceStatus(online)
  const withoutSync = { ...ALL, canUseSync: false, canUseAI: false }
  expect(getAppState()).toMatchObject({ appState: 'APP_UNLOCKED', capabilities: withoutSync })
  clearDEK()
  unlock()
  expect(state()).toBe('APP_UPDATING')
  updateUserCache({ sync_crypto_version: 2 })
  expect(getAppState()).toMatchObject({ appState: 'APP_UNLOCKED', journalUpdate: { status: 'complete' } })
})

test.each([
  ['the service', () => setServiceStatus(offline), () => setServiceStatus(online)],
  ['the session', () => setHasValidSession(false), () => setHasValidSession(true)],
])(
  'on a new device, an interrupted first update resumes when %s is back, unless the user has deferred it',
  (_case, lose, find) => {
    setFirstSyncChecker(() => false)
    onTestFinished(() => setFirstSyncChecker(() => true))
    saveUserCache(account)
    unlock()
    const interrupt = () => {
      lose()
      const between = getAppState().journalUpdate.status
      find()
      return [between, state()]
    }
    setJournalUpdateState('running', 7)
    recomputeAppState()
    expect(interrupt()).toEqual(['deferred', 'APP_UPDATING'])
    setJournalUpdateState('deferred')
    recomputeAppState()
    expect(interrupt()).toEqual(['deferred', 'APP_UNLOCKED'])
  },
)

test('if a listener changes the state, the windows get that state last', () => {
  const stop = onAppStateChanged(({ appState }) => {
    if (appState !== 'APP_UPDATING') return
    setJournalUpdateState('deferred')
    recomputeAppState()
  })
  saveUserCache(account)
  unlock()
  stop()
  expect(sentStates.map(({ appState }) => appState)).toEqual(['APP_LOCKED', 'APP_UPDATING', 'APP_UNLOCKED'])
})

test('windows get each change once, including the progress of the journal update', () => {
  saveUserCache(account)
  unlock()
  sentStates.length = 0
  setServiceStatus({ ...online })
  recomputeAppState()
  expect(sentStates).toEqual([])
  setJournalUpdateState('running', 7)
  recomputeAppState()
  expect(sentStates).toMatchObject([{ journalUpdate: { status: 'running', processed: 7 } }])
})

test('the windows get the new state even if a listener throws', () => {
  vi.spyOn(console, 'error').mockImplementationOnce(() => {})
  const stop = onAppStateChanged(() => {
    throw new Error('broken')
  })
  saveUserCache(current)
  stop()
  expect(sentStates.at(-1)?.appState).toBe('APP_LOCKED')
})

test('an ended session only becomes valid again when the window reports it', () => {
  saveUserCache(current)
  unlock()
  setHasValidSession(true, 'token')
  setHasValidSession(false)
  expect(getSessionTokenService().getStoredAccessToken()).toBeNull()
  updateAccessToken('newer')
  expect(state()).toBe('APP_UNLOCKED_NEEDS_REAUTH')
  setHasValidSession(true)
  expect(state()).toBe('APP_UNLOCKED')
})

test('a failed token refresh does not end the session', async () => {
  saveUserCache(current)
  unlock()
  setHasValidSession(true, 'token')
  const refresh = getSessionTokenService().refresh()
  const { requestId } = sentStates.findLast((notice) => 'requestId' in notice) as unknown as { requestId: string }
  receiveMessage('session:refresh-response', [{ requestId, error: 'Failed to fetch' }])
  expect(await refresh).toMatchObject({ type: 'failed' })
  expect(state()).toBe('APP_UNLOCKED')
})

test("a session of another account doesn't count", () => {
  const tokenOf = (sub: string) => `h.${btoa(JSON.stringify({ sub }))}.s`
  saveUserCache(current)
  unlock()
  expect([setHasValidSession(true, tokenOf('eve')), state()]).toEqual([false, 'APP_UNLOCKED_NEEDS_REAUTH'])
  expect([setHasValidSession(true, tokenOf('u')), state()]).toEqual([true, 'APP_UNLOCKED'])
})

test('clearing all data removes the user, even if background work fails to stop', async () => {
  saveUserCache(current)
  unlock()
  vi.spyOn(console, 'error').mockImplementationOnce(() => {})
  vi.spyOn(getReflectionTurnManager(), 'interruptActiveTurns').mockImplementationOnce(() => {
    throw new Error('stuck')
  })
  await clearAllData()
  expect(getAppState()).toMatchObject({ appState: 'NO_USER', user: null })
  expect(isUnlocked()).toBe(false)
})
