import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SessionRefreshRequest } from '#shared/bridge/session.ts'
import { receiveMessage } from '../ipc/messages.ts'
import { registerNoticeWindow } from '../ipc/notices.ts'
import { type SessionInvalid, SessionTokenService } from './session-tokens.ts'

const now = new Date('2030-01-01T00:00:00Z')
const createToken = (claims: object) => `h.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.s`
const tokenExpiringIn = (seconds: number, sub = 'ü') => createToken({ sub, exp: now.getTime() / 1000 + seconds })

let service: SessionTokenService
let invalid: SessionInvalid[]
let requests: SessionRefreshRequest[]
let closeWindow: () => void

beforeEach(() => {
  vi.useFakeTimers({ now })
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  service = new SessionTokenService()
  invalid = []
  requests = []
  service.onSessionInvalid((event) => invalid.push(event))
  const send = (_channel: string, request: unknown) => void requests.push(request as SessionRefreshRequest)
  closeWindow = registerNoticeWindow({ isDestroyed: false, send })
})
afterEach(() => {
  closeWindow()
  vi.useRealTimers()
})

const respond = (response: object | null) => receiveMessage('session:refresh-response', [response])

test.each([
  [61, false],
  [59, true],
  [-5, true],
])('a token with %i seconds left is refreshed before use: %s', async (seconds, refreshed) => {
  service.setSession(tokenExpiringIn(seconds))
  const fresh = service.getFreshAccessToken()
  expect(requests).toHaveLength(refreshed ? 1 : 0)
  if (refreshed) respond({ ...requests[0], accessToken: tokenExpiringIn(3600) })
  expect(await fresh).toBe(tokenExpiringIn(refreshed ? 3600 : seconds))
})

test.each([
  ['two hours ahead', 7200],
  ['ten minutes behind', -600],
])('tokens are refreshed at the right time if the clock is %s', async (_case, ahead) => {
  service.setBackendTime(new Date(now.getTime() - ahead * 1000))
  service.setSession(tokenExpiringIn(61 - ahead))
  expect([await service.getFreshAccessToken(), requests]).toEqual([tokenExpiringIn(61 - ahead), []])
  service.setSession(tokenExpiringIn(59 - ahead))
  void service.getFreshAccessToken()
  expect(requests).toHaveLength(1)
})

test("a token of another account than the device owner's is rejected, also as the result of a refresh", async () => {
  service.setDeviceOwnerGetter(() => 'ada')
  expect([service.setSession(tokenExpiringIn(900, 'eve')), service.getUserId()]).toEqual([false, null])
  expect(service.setSession(tokenExpiringIn(0, 'ada'))).toBe(true)
  const fresh = service.getFreshAccessToken()
  respond({ ...requests[0], accessToken: tokenExpiringIn(900, 'eve') })
  expect([await fresh, service.getStoredAccessToken()]).toEqual([null, null])
})

test('simultaneous callers share one refresh, which ignores responses to other requests', async () => {
  service.setSession(tokenExpiringIn(0))
  const waiting = [service.getFreshAccessToken(), service.getFreshAccessToken()]
  expect(requests).toHaveLength(1)
  respond(null)
  respond({ requestId: 'foreign', accessToken: 'stolen' })
  respond({ ...requests[0], accessToken: tokenExpiringIn(600) })
  respond({ ...requests[0], accessToken: 'second window' })
  expect(await Promise.all(waiting)).toEqual([tokenExpiringIn(600), tokenExpiringIn(600)])
  expect(service.getStoredAccessToken()).toBe(tokenExpiringIn(600))
})

test('a response after the timeout is ignored', async () => {
  service.setSession(tokenExpiringIn(0))
  const outcome = service.refresh()
  await vi.advanceTimersByTimeAsync(7000)
  respond({ ...requests[0], accessToken: 'late' })
  expect(await outcome).toEqual({ type: 'failed', reason: 'refresh_timeout' })
  expect(service.getStoredAccessToken()).toBe(tokenExpiringIn(0))
  expect(invalid).toEqual([{ reason: 'refresh_timeout' }])
})

test('the new token of a reloaded page counts as the response', async () => {
  service.setSession(tokenExpiringIn(0))
  const fresh = service.getFreshAccessToken()
  service.setSession(tokenExpiringIn(600))
  await vi.advanceTimersByTimeAsync(7000)
  expect(await fresh).toBe(tokenExpiringIn(600))
  expect(invalid).toEqual([])
})

test.each([
  [{ error: 'Invalid Refresh Token' }, 'Invalid Refresh Token'],
  [{ accessToken: { not: 'a text' } }, 'Renderer returned no access token'],
])('a failed refresh removes the token but keeps the user: %j', async (response, error) => {
  service.setSession(tokenExpiringIn(0))
  const fresh = service.getFreshAccessToken()
  respond({ ...requests[0], ...response })
  expect(await fresh).toBeNull()
  expect([service.getStoredAccessToken(), service.getUserId()]).toEqual([null, 'ü'])
  expect(invalid).toEqual([{ reason: 'refresh_failed', error }])
  const next = service.getFreshAccessToken()
  respond({ ...requests[1], accessToken: tokenExpiringIn(600) })
  expect(await next).toBe(tokenExpiringIn(600))
})

test('without a window, a refresh fails at once', async () => {
  closeWindow()
  service.setSession(tokenExpiringIn(0))
  expect(await service.refresh()).toEqual({ type: 'failed', reason: 'no_renderer' })
  expect(service.getStoredAccessToken()).toBe(tokenExpiringIn(0))
})

test('listeners get each new token once, and a token without readable claims keeps the user', () => {
  const changes: unknown[] = []
  service.onTokenChanged((change) => changes.push(change))
  service.clear()
  for (const given of [tokenExpiringIn(9), tokenExpiringIn(9), 'no.%%.token', 'bare']) service.setSession(given)
  expect(changes).toEqual(
    [tokenExpiringIn(9), 'no.%%.token', 'bare'].map((accessToken) => ({ userId: 'ü', accessToken })),
  )
  expect(service.isTokenExpired('bare')).toBe(false)
  expect(invalid).toEqual([])
  service.clear()
  expect([service.getUserId(), invalid.length]).toEqual([null, 1])
})

test('tokens are never logged', async () => {
  service.setSession(tokenExpiringIn(0))
  const refresh = service.refresh()
  respond({ ...requests[0], accessToken: tokenExpiringIn(600) })
  await refresh
  service.clear()
  const logged = [...vi.mocked(console.log).mock.calls, ...vi.mocked(console.error).mock.calls].join('\n')
  expect(logged).toContain('Session cleared')
  expect(logged).not.toContain(tokenExpiringIn(600).split('.')[1])
})
