// @vitest-environment happy-dom
import { AuthApiError } from '@supabase/auth-js'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type FakeBackend, fakeUserId, installFakeBackend } from '../../testing/fake-backend.ts'
import { appStateSnapshot, installFakeBridge } from '../../testing/fake-bridge.ts'
import { getBackendAuthHeaders, getBackendClient } from './backend-client.ts'
import { restoreUserAfterSignIn } from './restore-user.ts'
import { startAuthSessionBridge } from './session-bridge.ts'

const ada = { id: fakeUserId('ada@example.com'), email: 'ada@example.com' }
const eve = { id: fakeUserId('eve@example.com'), email: 'eve@example.com' }

let backend: FakeBackend
let stopBridge: () => void = () => {}
beforeEach(() => {
  localStorage.clear()
  backend = installFakeBackend()
})
afterEach(() => {
  stopBridge()
  stopBridge = () => {}
  vi.useRealTimers()
})

const signIn = (email: string) => getBackendClient().signInWithPassword({ email, password: 'right password' })

test('responds once to every request for a new token, even if signed out or if the refresh fails', async () => {
  const bridge = installFakeBridge()
  const responses = () => bridge.callsOf('session:refresh-response').map(([response]) => response)
  stopBridge = startAuthSessionBridge()

  bridge.notify('session:request-refresh', { requestId: 'signed out' })
  await vi.waitFor(() => expect(responses()).toEqual([{ requestId: 'signed out', error: 'Auth session missing!' }]))

  await signIn(ada.email)
  bridge.notify('session:request-refresh', { requestId: '1' })
  bridge.notify('session:request-refresh', { requestId: '2' })
  const newToken = { accessToken: expect.stringContaining('.'), userId: ada.id }
  await vi.waitFor(() =>
    expect(responses().slice(1)).toEqual([
      { requestId: '1', ...newToken },
      { requestId: '2', ...newToken },
    ]),
  )

  vi.spyOn(getBackendClient(), 'refreshSession').mockRejectedValueOnce(new Error('broken'))
  bridge.notify('session:request-refresh', { requestId: '3' })
  await vi.waitFor(() => expect(responses().slice(3)).toEqual([{ requestId: '3', error: 'broken' }]))
})

test('keeps a session that can not be refreshed without a connection', async () => {
  await signIn(ada.email)
  vi.useFakeTimers({ now: Date.now() + 2 * 3600_000 })
  backend.isDown = true
  const bridge = installFakeBridge()
  const reports = () => bridge.callsOf('app-state:set-session-valid').map(([isValid]) => isValid)
  stopBridge = startAuthSessionBridge()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(reports()).toEqual([])

  backend.isDown = false
  await vi.advanceTimersByTimeAsync(120_000)
  expect(reports()).toEqual([true])
  expect(bridge.callsOf('app-state:update-access-token')).toHaveLength(1)
})

test('refreshes the session soon after reconnecting, even if the clock was set back by hours', async () => {
  await signIn(ada.email)
  vi.useFakeTimers({ now: Date.now() + 12 * 3600_000 })
  backend.isDown = true
  const bridge = installFakeBridge()
  stopBridge = startAuthSessionBridge()
  await vi.advanceTimersByTimeAsync(50_000)
  backend.isDown = false
  vi.setSystemTime(Date.now() - 2 * 3600_000)
  await vi.advanceTimersByTimeAsync(120_000)
  expect(bridge.callsOf('app-state:update-access-token')).toHaveLength(1)
})

test.each([
  [400, true],
  [429, false],
])('if the backend refuses to refresh a session with status %i, the session ends: %s', async (status, hasEnded) => {
  await signIn(ada.email)
  const bridge = installFakeBridge()
  stopBridge = startAuthSessionBridge()
  const error = new AuthApiError('Invalid Refresh Token: Already Used', status, undefined)
  vi.spyOn(getBackendClient(), 'refreshSession').mockResolvedValueOnce({ data: { session: null, user: null }, error })
  bridge.notify('session:request-refresh', { requestId: '1' })
  await vi.waitFor(() => expect(bridge.callsOf('session:refresh-response')).toHaveLength(1))
  expect(bridge.callsOf('app-state:set-session-valid').some(([isValid]) => !isValid)).toBe(hasEnded)
  expect((await getBackendClient().getSession()).data.session === null).toBe(hasEnded)
})

test('deletes a stored session of another account, even without a connection', async () => {
  await signIn(eve.email)
  backend.isDown = true
  const bridge = installFakeBridge({ 'app-state:set-session-valid': (isValid) => ({ success: !isValid }) })
  stopBridge = startAuthSessionBridge()
  await vi.waitFor(() => expect(bridge.callsOf('app-state:set-session-valid').at(-1)).toEqual([false]))
  expect((await getBackendClient().getSession()).data.session).toBeNull()
})

test.each([
  ['keeps the journal of the same account', ada, {}, []],
  [
    'deletes the data of another account first',
    eve,
    {},
    ['app-state:clear-all-data', 'app-state:set-session-valid', 'crypto:restoreCacheFromRemote'],
  ],
  [
    'deletes an unfinished onboarding first',
    eve,
    { 'user-cache:exists': () => false },
    ['onboarding:complete', 'app-state:set-session-valid', 'crypto:restoreCacheFromRemote'],
  ],
])('%s', async (_case, user, answers, expected) => {
  await signIn(user.email)
  const bridge = installFakeBridge({ 'app-state:get': () => appStateSnapshot('NO_USER', { user: ada }), ...answers })
  await restoreUserAfterSignIn(user)
  const changes = bridge.calls.map(([channel]) => channel).filter((channel) => !/exists|:get$/.test(channel))
  expect(changes).toEqual(expected)
})

const failure = (error: string) => () => ({ success: false as const, error })
test.each([
  ['Disk is read-only', { 'app-state:clear-all-data': failure('Disk is read-only') }],
  [
    'No room left',
    {
      'crypto:restoreCacheFromRemote': () => ({ success: false as const, noKeys: true as const }),
      'onboarding:start': failure('No room left'),
    },
  ],
  ['Request timed out', { 'crypto:restoreCacheFromRemote': failure('Request timed out') }],
  ['Failed to restore encryption keys', { 'crypto:restoreCacheFromRemote': failure('') }],
])('signing in fails with the error "%s"', async (text, answers) => {
  installFakeBridge({ 'app-state:get': () => appStateSnapshot('NO_USER', { user: ada }), ...answers })
  await expect(restoreUserAfterSignIn(eve)).rejects.toThrow(text)
})

test("sends the user's access token to the backend's edge functions", async () => {
  await expect(getBackendAuthHeaders()).rejects.toThrow('No active session')
  const { data } = await signIn(ada.email)
  expect(await getBackendAuthHeaders()).toMatchObject({ Authorization: `Bearer ${data.session?.access_token}` })
})
