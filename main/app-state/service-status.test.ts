/*
 * Runs the real service check and the real app state against a faked network and a faked `fetch`.
 * Each test sets `environment` and `backend`, starts a check, and compares its result, often also
 * with what `getAppState` shows afterwards. The status and the check numbers live in the modules,
 * so they carry over from one test to the next.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { getSessionTokenService } from '../session/session-tokens.ts'
import { getAppState } from './app-state.ts'
import { refreshServiceStatus, startServiceStatusMonitor, stopServiceStatusMonitor } from './service-status.ts'

const LOCAL = 'http://127.0.0.1:54321'
const REMOTE = 'https://backend.example'
/**
 * Vitest moves `vi.mock` calls above the imports, so the object they use must be hoisted too. The
 * mocks read it at each call, which is why tests change its properties and never replace it.
 */
const environment = vi.hoisted(() => ({ online: true, url: '' }))

vi.mock('#shell/network.ts', () => ({ isNetworkAvailable: () => environment.online }))
// Only the configuration is replaced. `isLocalSupabaseUrl` stays real and has to tell `LOCAL` from
// `REMOTE`.
vi.mock('#config/environment.ts', async (original) => ({
  ...(await original<object>()),
  getSupabaseConfig: () => ({ url: environment.url, publishableKey: 'key' }),
}))

const backend = vi.fn<(url: string, init: RequestInit) => Promise<Response>>()

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.stubGlobal('fetch', backend.mockReset().mockResolvedValue(new Response('{}')))
  Object.assign(environment, { online: true, url: REMOTE })
})
afterEach(() => {
  // A monitor left running by a failed test would make the next start return the last status
  // without a check.
  stopServiceStatusMonitor()
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

// A response status of null stands for a failed request. In the fourth row the device is offline,
// but the local backend responds, so `hasInternet` becomes false || true, which is true.
test.each([
  ['online', REMOTE, 200, { hasInternet: true, isSupabaseAvailable: true }],
  ['online', REMOTE, 503, { hasInternet: true, isSupabaseAvailable: false }],
  ['online', REMOTE, null, { hasInternet: true, isSupabaseAvailable: false }],
  ['offline', LOCAL, 200, { hasInternet: true, isSupabaseAvailable: true }],
  ['offline', LOCAL, null, { hasInternet: false, isSupabaseAvailable: false }],
])('device %s, backend %s, response status %s', async (network, url, responseStatus, status) => {
  Object.assign(environment, { online: network === 'online', url })
  if (responseStatus) backend.mockResolvedValue(new Response(null, { status: responseStatus }))
  else backend.mockRejectedValue(new TypeError('fetch failed'))
  expect(await refreshServiceStatus()).toEqual(status)
  expect(getAppState().serviceStatus).toEqual(status)
})

test('no request is sent to a remote backend while the device is offline', async () => {
  environment.online = false
  expect(await refreshServiceStatus()).toEqual({ hasInternet: false, isSupabaseAvailable: false })
  expect(backend).not.toHaveBeenCalled()
})

test("a login page of the network doesn't count as the backend", async () => {
  // This response has status 200, so `response.ok` alone would accept it. Only the content type
  // gives the page away.
  backend.mockResolvedValueOnce(new Response('<h1>Log in</h1>', { headers: { 'content-type': 'text/html' } }))
  expect(await refreshServiceStatus()).toEqual({ hasInternet: true, isSupabaseAvailable: false })
})

test("each check gets the backend's time, which decides when tokens expire", async () => {
  const session = getSessionTokenService()
  const token = `h.${btoa(JSON.stringify({ sub: 'u', exp: Date.now() / 1000 + 3600 }))}.s`
  // The session service is shared, so its clock has to be set back for later tests.
  onTestFinished(() => session.setBackendTime(new Date()))
  // The token expires in one hour. A backend clock two hours ahead makes it expired, and the next
  // check, with the current time, must make it valid again.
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

test('a slow check does not replace the result of a newer one', async () => {
  let failSlowly = (_error: Error) => {}
  // The check calls `fetch` before its first pause, so the slow check takes this one-time answer,
  // and `failSlowly` is set before the second check starts. The slow check has the lower number
  // and must return the newer result when it fails at last.
  backend.mockImplementationOnce(() => new Promise((_resolve, reject) => (failSlowly = reject)))
  const slow = refreshServiceStatus()
  const available = { hasInternet: true, isSupabaseAvailable: true }
  expect(await refreshServiceStatus()).toEqual(available)
  failSlowly(new Error('timeout'))
  expect(await slow).toEqual(available)
  expect(getAppState().serviceStatus).toEqual(available)
})

test('the app state follows the network until the monitor stops', async () => {
  vi.useFakeTimers()
  // The fake timers must be on before this, or the monitor would use a real interval. The second
  // start returns the stored status and sends no request.
  expect(await startServiceStatusMonitor()).toEqual(await startServiceStatusMonitor())
  expect(backend).toHaveBeenCalledOnce()
  environment.online = false
  await vi.advanceTimersByTimeAsync(30_000)
  // A known user with a locked journal would get APP_LOCKED even when offline. The blocked state
  // shows that no journal is in use here.
  expect(getAppState()).toMatchObject({ appState: 'BLOCKED_REQUIRES_INTERNET', availabilityReason: 'offline' })
  stopServiceStatusMonitor()
  environment.online = true
  // Three intervals pass with the network back, so a monitor that still ran would report "ok".
  await vi.advanceTimersByTimeAsync(90_000)
  expect(getAppState().availabilityReason).toBe('offline')
})
