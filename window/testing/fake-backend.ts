/**
 * A fake of the backend's sign-in service, for tests that use the real client. Every e-mail address has an account with
 * the password "right password". Only tokens that were created here are accepted.
 */

import { vi } from 'vitest'

export interface FakeBackend {
  /** Method, path and query of each request, in order. */
  requests: string[]
  /** While this is true, all requests fail as if the device were offline. */
  isDown: boolean
}

export function installFakeBackend(): FakeBackend {
  const backend: FakeBackend = { requests: [], isDown: false }
  vi.stubGlobal('fetch', async (address: string, init: RequestInit = {}) => {
    const url = new URL(address)
    if (backend.isDown) throw new TypeError('Failed to fetch')
    backend.requests.push(`${init.method ?? 'GET'} ${url.pathname}${url.search}`)
    const requestBody = init.body ? JSON.parse(String(init.body)) : {}
    const { status, body } = respondTo(url, new Headers(init.headers), requestBody)
    return new Response(body && JSON.stringify(body), { status, headers: { 'Content-Type': 'application/json' } })
  })
  return backend
}

type FakeResponse = { status: number; body: object | null }

function respondTo(url: URL, headers: Headers, body: Record<string, string>): FakeResponse {
  const createError = (status: number, msg: string): FakeResponse => ({ status, body: { msg } })
  const grantType = url.searchParams.get('grant_type')
  switch (grantType ? `${url.pathname} ${grantType}` : url.pathname) {
    case '/auth/v1/token password':
      if (body.password !== 'right password') return createError(400, 'Invalid login credentials')
      return { status: 200, body: createSession(fakeUserId(body.email ?? '')) }
    case '/auth/v1/token refresh_token':
      return { status: 200, body: createSession((body.refresh_token ?? '').replace('refresh ', '')) }
    case '/auth/v1/token pkce':
      return { status: 200, body: createSession((body.auth_code ?? '').replace('code ', '')) }
    case '/auth/v1/user': {
      const [, payload = '', signature] = (headers.get('Authorization') ?? '').split('.')
      if (signature !== VALID_SIGNATURE) return createError(403, 'invalid JWT')
      return { status: 200, body: createUser(JSON.parse(atob(payload)).sub) }
    }
    case '/auth/v1/resend':
      return { status: 200, body: {} }
    case '/auth/v1/logout':
      return { status: 204, body: null }
    default:
      return createError(404, `The fake backend does not know ${url.pathname}`)
  }
}

const VALID_SIGNATURE = 'c2lnbmVk'
const FORGED_SIGNATURE = 'Zm9yZ2Vk'

/** Creates an access token. The fake backend rejects it if `genuine` is false. */
export function createAccessToken(userId: string, { lifetime = 3600, genuine = true } = {}): string {
  const encode = (part: object) => btoa(JSON.stringify(part)).replaceAll('=', '')
  const exp = Math.floor(Date.now() / 1000) + lifetime
  const header = encode({ alg: 'HS256', typ: 'JWT' })
  const payload = encode({ sub: userId, exp })
  return `${header}.${payload}.${genuine ? VALID_SIGNATURE : FORGED_SIGNATURE}`
}

export const createRefreshToken = (userId: string) => `refresh ${userId}`
export const fakeUserId = (email: string) => `id-of-${email}`

const createUser = (id: string) => ({ id, email: id.replace('id-of-', ''), aud: 'authenticated' })

function createSession(userId: string) {
  return {
    access_token: createAccessToken(userId),
    refresh_token: createRefreshToken(userId),
    token_type: 'bearer',
    expires_in: 3600,
    user: createUser(userId),
  }
}
