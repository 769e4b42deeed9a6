import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SessionRefreshRequest } from '#shared/bridge/session.ts'
import { receiveMessage } from '../ipc/messages.ts'
import { registerNoticeWindow } from '../ipc/notices.ts'
import { type SessionInvalid, SessionTokenService } from './session-tokens.ts'

const now = new Date('2030-01-01T00:00:00Z')
const token = (claims: object) => `h.${Buffer.from(JSON.stringify(claims)).toString('base64url')}.s`
const lasting = (seconds: number, sub = 'ü') => token({ sub, exp: now.getTime() / 1000 + seconds })

let service: SessionTokenService
let invalid: SessionInvalid[]
let asked: SessionRefreshRequest[]
let closeWindow: () => void

beforeEach(() => {
  vi.useFakeTimers({ now })
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  service = new SessionTokenService()
  invalid = []
  asked = []
  service.onSessionInvalid((event) => invalid.push(event))
  const send = (_channel: string, request: unknown) => void asked.push(request as SessionRefreshRequest)
  closeWindow = registerNoticeWindow({ isDestroyed: false, send })
})
afterEach(() => {
  closeWindow()
  vi.useRealTimers()
})

const answer = (response: object | null) => receiveMessage('session:refresh-response', [response])

test.each([
  [61, false],
  [59, true],
  [-5, true],
])('a token with %i seconds left is refreshed first: %s', async (seconds, refreshed) => {
  service.setSession(lasting(seconds))
  const fresh = service.getFreshAccessToken()
  expect(asked).toHaveLength(refreshed ? 1 : 0)
  if (refreshed) answer({ ...asked[0], accessToken: lasting(3600) })
  expect(await fresh).toBe(lasting(refreshed ? 3600 : seconds))
})

test.each([
  ['two hours ahead', 7200],
  ['ten minutes behind', -600],
])('by a clock that is %s a token lasts as long as by the right one', async (_case, ahead) => {
  service.setBackendTime(new Date(now.getTime() - ahead * 1000))
  service.setSession(lasting(61 - ahead))
  expect([await service.getFreshAccessToken(), asked]).toEqual([lasting(61 - ahead), []])
  service.setSession(lasting(59 - ahead))
  void service.getFreshAccessToken()
  expect(asked).toHaveLength(1)
})

test("on somebody's device no other account's session counts, however its token comes", async () => {
  service.setOwnerGetter(() => 'ada')
  expect([service.setSession(lasting(900, 'eve')), service.getUserId()]).toEqual([false, null])
  expect(service.setSession(lasting(0, 'ada'))).toBe(true)
  const fresh = service.getFreshAccessToken()
  answer({ ...asked[0], accessToken: lasting(900, 'eve') })
  expect([await fresh, service.getStoredAccessToken()]).toEqual([null, null])
})

test('all who wait share one refresh, and only its own answer counts', async () => {
  service.setSession(lasting(0))
  const waiting = [service.getFreshAccessToken(), service.getFreshAccessToken()]
  expect(asked).toHaveLength(1)
  answer(null)
  answer({ requestId: 'foreign', accessToken: 'stolen' })
  answer({ ...asked[0], accessToken: lasting(600) })
  answer({ ...asked[0], accessToken: 'second window' })
  expect(await Promise.all(waiting)).toEqual([lasting(600), lasting(600)])
  expect(service.getStoredAccessToken()).toBe(lasting(600))
})

test('an answer that comes too late changes nothing', async () => {
  service.setSession(lasting(0))
  const outcome = service.refresh()
  await vi.advanceTimersByTimeAsync(7000)
  answer({ ...asked[0], accessToken: 'late' })
  expect(await outcome).toEqual({ type: 'failed', reason: 'refresh_timeout' })
  expect(service.getStoredAccessToken()).toBe(lasting(0))
  expect(invalid).toEqual([{ reason: 'refresh_timeout' }])
})

test('a page that was reloaded brings its new token instead of an answer', async () => {
  service.setSession(lasting(0))
  const fresh = service.getFreshAccessToken()
  service.setSession(lasting(600))
  await vi.advanceTimersByTimeAsync(7000)
  expect(await fresh).toBe(lasting(600))
  expect(invalid).toEqual([])
})

test.each([
  [{ error: 'Invalid Refresh Token' }, 'Invalid Refresh Token'],
  [{ accessToken: { not: 'a text' } }, 'Renderer returned no access token'],
])('a window that cannot refresh ends the token but not the user: %j', async (response, error) => {
  service.setSession(lasting(0))
  const fresh = service.getFreshAccessToken()
  answer({ ...asked[0], ...response })
  expect(await fresh).toBeNull()
  expect([service.getStoredAccessToken(), service.getUserId()]).toEqual([null, 'ü'])
  expect(invalid).toEqual([{ reason: 'refresh_failed', error }])
  const next = service.getFreshAccessToken()
  answer({ ...asked[1], accessToken: lasting(600) })
  expect(await next).toBe(lasting(600))
})

test('without a window there is nobody to ask, at once', async () => {
  closeWindow()
  service.setSession(lasting(0))
  expect(await service.refresh()).toEqual({ type: 'failed', reason: 'no_renderer' })
  expect(service.getStoredAccessToken()).toBe(lasting(0))
})

test('subscribers hear of each new token once, and unreadable ones keep the user', () => {
  const changes: unknown[] = []
  service.onTokenChanged((change) => changes.push(change))
  service.clear()
  for (const given of [lasting(9), lasting(9), 'no.%%.token', 'bare']) service.setSession(given)
  expect(changes).toEqual([lasting(9), 'no.%%.token', 'bare'].map((accessToken) => ({ userId: 'ü', accessToken })))
  expect(service.isTokenExpired('bare')).toBe(false)
  expect(invalid).toEqual([])
  service.clear()
  expect([service.getUserId(), invalid.length]).toEqual([null, 1])
})

test('no token ever reaches a log', async () => {
  service.setSession(lasting(0))
  const refresh = service.refresh()
  answer({ ...asked[0], accessToken: lasting(600) })
  await refresh
  service.clear()
  const logged = [...vi.mocked(console.log).mock.calls, ...vi.mocked(console.error).mock.calls].join('\n')
  expect(logged).toContain('Session cleared')
  expect(logged).not.toContain(lasting(600).split('.')[1])
})
