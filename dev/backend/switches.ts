import type { IncomingHttpHeaders } from 'node:http'
import type { Mail } from './outbox.ts'
import { type BackendRequest, type BackendResponse, HttpError, parseJsonObject } from './request.ts'

/** Simulated problems, which tests can switch on while the backend is running. */
export interface Switches {
  /** The delays and failures below only affect requests whose path begins with this text. */
  path: string
  delayMs: number
  /** If set, all requests fail with this HTTP status. */
  failWith: number | null
  /** Closes each connection without a response. */
  unreachable: boolean
  /** Ids of sessions whose connections are closed without a response. Access tokens contain them as `session_id`. */
  cutOff: string[]
  /** Seconds for which new access tokens are valid. */
  tokenSeconds: number
  /** Seconds by which the server's clock is ahead of this machine's clock. */
  clockOffsetSeconds: number
}

export const DEFAULT_SWITCHES: Readonly<Switches> = {
  path: '/',
  delayMs: 0,
  failWith: null,
  unreachable: false,
  cutOff: [],
  tokenSeconds: 3600,
  clockOffsetSeconds: 0,
}

/** Returns whether the connection of a request should be closed without a response. */
export function isConnectionCut({ unreachable, cutOff }: Switches, { authorization }: IncomingHttpHeaders): boolean {
  if (unreachable) return true
  if (cutOff.length === 0) return false
  const [, encodedClaims = ''] = authorization?.split('.') ?? []
  const claims = Buffer.from(encodedClaims, 'base64url').toString()
  return cutOff.some((sessionId) => claims.includes(sessionId))
}

/** Handles "GET /dev/mails" and "PATCH /dev/switches", which are for tests in other processes. */
export function handleDevRequest(request: BackendRequest, switches: Switches, mails: readonly Mail[]): BackendResponse {
  const route = `${request.method} ${request.path.join('/')}`
  if (route === 'GET dev/mails') return { json: mails }
  if (route !== 'PATCH dev/switches') throw new HttpError(404, { message: `The local backend has no ${route}` })
  const changes = parseJsonObject(request)
  for (const [name, value] of Object.entries(changes)) {
    // Refuse unknown names, because a test with a misspelt switch would otherwise test nothing.
    if (!isValidSwitch(name, value)) {
      throw new HttpError(400, { message: `There is no switch ${name} = ${JSON.stringify(value)}` })
    }
  }
  Object.assign(switches, changes)
  return { json: switches }
}

function isValidSwitch(name: string, value: unknown): boolean {
  if (!(name in DEFAULT_SWITCHES)) return false
  return name === 'failWith' || typeof value === typeof DEFAULT_SWITCHES[name as keyof Switches]
}
