/**
 * The hosted backend's sign-in service inside the page, for tests of the real client. It knows every account whose e-mail
 * is asked for, with the password "right password", and takes only tokens that it made itself.
 */

import { vi } from 'vitest'

export interface FakeBackend {
  /** Method, path and query of each request, in order. */
  requests: string[]
  /** While true, nothing is reachable. */
  isDown: boolean
}

export function installFakeBackend(): FakeBackend {
  const backend: FakeBackend = { requests: [], isDown: false }
  vi.stubGlobal('fetch', async (address: string, init: RequestInit = {}) => {
    const url = new URL(address)
    if (backend.isDown) throw new TypeError('Failed to fetch')
    backend.requests.push(`${init.method ?? 'GET'} ${url.pathname}${url.search}`)
    const { status, body } = answer(url, new Headers(init.headers), init.body ? JSON.parse(String(init.body)) : {})
    return new Response(body && JSON.stringify(body), { status, headers: { 'Content-Type': 'application/json' } })
  })
  return backend
}

type Answer = { status: number; body: object | null }

function answer(url: URL, headers: Headers, body: Record<string, string>): Answer {
  const refuse = (status: number, msg: string): Answer => ({ status, body: { msg } })
  switch (url.pathname + (url.searchParams.get('grant_type') ?? '')) {
    case '/auth/v1/tokenpassword':
      if (body.password !== 'right password') return refuse(400, 'Invalid login credentials')
      return { status: 200, body: sessionOf(accountId(body.email ?? '')) }
    case '/auth/v1/tokenrefresh_token':
      return { status: 200, body: sessionOf((body.refresh_token ?? '').replace('refresh ', '')) }
    case '/auth/v1/tokenpkce':
      return { status: 200, body: sessionOf((body.auth_code ?? '').replace('code ', '')) }
    case '/auth/v1/user': {
      const [, payload = '', signature] = (headers.get('Authorization') ?? '').split('.')
      if (signature !== SIGNATURE) return refuse(403, 'invalid JWT')
      return { status: 200, body: userOf(JSON.parse(atob(payload)).sub) }
    }
    case '/auth/v1/resend':
      return { status: 200, body: {} }
    case '/auth/v1/logout':
      return { status: 204, body: null }
    default:
      return refuse(404, `The fake backend does not know ${url.pathname}`)
  }
}

const SIGNATURE = 'c2lnbmVk'

/** An access token; only one that is `genuine` is accepted. */
export function accessTokenOf(userId: string, { lifetime = 3600, genuine = true } = {}): string {
  const encode = (part: object) => btoa(JSON.stringify(part)).replaceAll('=', '')
  const exp = Math.floor(Date.now() / 1000) + lifetime
  return [encode({ alg: 'HS256', typ: 'JWT' }), encode({ sub: userId, exp }), genuine ? SIGNATURE : 'Zm9yZ2Vk'].join(
    '.',
  )
}

export const refreshTokenOf = (userId: string) => `refresh ${userId}`
export const accountId = (email: string) => `id-of-${email}`

const userOf = (id: string) => ({ id, email: id.replace('id-of-', ''), aud: 'authenticated' })

function sessionOf(userId: string) {
  return {
    access_token: accessTokenOf(userId),
    refresh_token: refreshTokenOf(userId),
    token_type: 'bearer',
    expires_in: 3600,
    user: userOf(userId),
  }
}
