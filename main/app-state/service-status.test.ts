import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { getAppState } from './app-state.ts'
import { refreshServiceStatus, startServiceStatusMonitor, stopServiceStatusMonitor } from './service-status.ts'

const LOCAL = 'http://127.0.0.1:54321'
const REMOTE = 'https://backend.example'
const surroundings = vi.hoisted(() => ({ online: true, url: '' }))

vi.mock('#shell/network.ts', () => ({ isNetworkAvailable: () => surroundings.online }))
vi.mock('#config/environment.ts', async (original) => ({
  ...(await original<object>()),
  getSupabaseConfig: () => ({ url: surroundings.url, publishableKey: 'key' }),
}))

const backend = vi.fn<(url: string, init: RequestInit) => Promise<Response>>()

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.stubGlobal('fetch', backend.mockReset().mockResolvedValue(new Response('{}')))
  Object.assign(surroundings, { online: true, url: REMOTE })
})
afterEach(() => {
  stopServiceStatusMonitor()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

test.each([
  ['online', REMOTE, 200, { hasInternet: true, isSupabaseAvailable: true }],
  ['online', REMOTE, 503, { hasInternet: true, isSupabaseAvailable: false }],
  ['online', REMOTE, null, { hasInternet: true, isSupabaseAvailable: false }],
  ['offline', LOCAL, 200, { hasInternet: true, isSupabaseAvailable: true }],
  ['offline', LOCAL, null, { hasInternet: false, isSupabaseAvailable: false }],
])('%s, with %s answering %s', async (network, url, answer, status) => {
  Object.assign(surroundings, { online: network === 'online', url })
  if (answer) backend.mockResolvedValue(new Response(null, { status: answer }))
  else backend.mockRejectedValue(new TypeError('fetch failed'))
  expect(await refreshServiceStatus()).toEqual(status)
  expect(getAppState().serviceStatus).toEqual(status)
})

test('offline, a distant backend is not even asked', async () => {
  surroundings.online = false
  expect(await refreshServiceStatus()).toEqual({ hasInternet: false, isSupabaseAvailable: false })
  expect(backend).not.toHaveBeenCalled()
})

test('the web page of a firewall is no backend', async () => {
  backend.mockResolvedValueOnce(new Response('<h1>Log in</h1>', { headers: { 'content-type': 'text/html' } }))
  expect(await refreshServiceStatus()).toEqual({ hasInternet: true, isSupabaseAvailable: false })
})

test('each check tells how late it is at the backend, whose tokens go by that', async () => {
  const session = getSessionTokenService()
  const token = `h.${btoa(JSON.stringify({ sub: 'u', exp: Date.now() / 1000 + 3600 }))}.s`
  onTestFinished(() => session.setBackendTime(new Date()))
  for (const [hours, isExpired] of [
    [2, true],
    [0, false],
  ] as const) {
    const date = new Date(Date.now() + hours * 3600_000).toUTCString()
    backend.mockResolvedValueOnce(new Response(null, { headers: { date } }))
    await refreshServiceStatus()
    expect(session.isTokenExpired(token)).toBe(isExpired)
  }
})

test('a slow check does not overrule a newer one', async () => {
  let failSlowly = (_error: Error) => {}
  backend.mockImplementationOnce(() => new Promise((_resolve, reject) => (failSlowly = reject)))
  const slow = refreshServiceStatus()
  const available = { hasInternet: true, isSupabaseAvailable: true }
  expect(await refreshServiceStatus()).toEqual(available)
  failSlowly(new Error('timeout'))
  expect(await slow).toEqual(available)
  expect(getAppState().serviceStatus).toEqual(available)
})

test('the app state follows the network from start to stop', async () => {
  vi.useFakeTimers()
  expect(await startServiceStatusMonitor()).toEqual(await startServiceStatusMonitor())
  expect(backend).toHaveBeenCalledOnce()
  surroundings.online = false
  await vi.advanceTimersByTimeAsync(30_000)
  expect(getAppState()).toMatchObject({ appState: 'BLOCKED_REQUIRES_INTERNET', availabilityReason: 'offline' })
  stopServiceStatusMonitor()
  surroundings.online = true
  await vi.advanceTimersByTimeAsync(90_000)
  expect(getAppState().availabilityReason).toBe('offline')
})
