import type { IncomingHttpHeaders } from 'node:http'
import { type Answer, jsonBody, Refusal, type Request } from './exchange.ts'
import type { Mail } from './mails.ts'

/** What a test, or a curious developer, can turn on while the backend runs. */
export interface Switches {
  /** Delay, error and cut apply to paths that begin with this. */
  path: string
  /** Waits this long before each answer. */
  delayMs: number
  /** Answers with this HTTP status. */
  failWith: number | null
  /** Cuts each connection without an answer. */
  unreachable: boolean
  /** Does so only to the devices that signed in with these sessions, by the `session_id` of their access tokens. */
  cutOff: string[]
  /** How long an access token lives. */
  tokenSeconds: number
  /** How far the server's clock is ahead of this machine's. */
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

export function isCutOff({ unreachable, cutOff }: Switches, { authorization }: IncomingHttpHeaders): boolean {
  if (unreachable || cutOff.length === 0) return unreachable
  const [, claims = ''] = authorization?.split('.') ?? []
  const text = Buffer.from(claims, 'base64url').toString()
  return cutOff.some((session) => text.includes(session))
}

/** For tests in another process: "GET /dev/mails" and "PATCH /dev/switches". */
export function answerSwitches(request: Request, switches: Switches, mails: readonly Mail[]): Answer {
  const route = `${request.method} ${request.path.join('/')}`
  if (route === 'GET dev/mails') return { json: mails }
  if (route !== 'PATCH dev/switches') throw new Refusal(404, { message: `The local backend has no ${route}` })
  const changes = jsonBody(request)
  for (const [name, value] of Object.entries(changes)) {
    // A misspelt switch must not pass for one that was turned.
    const isKnown =
      name in DEFAULT_SWITCHES && (name === 'failWith' || typeof value === typeof DEFAULT_SWITCHES[name as Name])
    if (!isKnown) throw new Refusal(400, { message: `There is no switch ${name} = ${JSON.stringify(value)}` })
  }
  Object.assign(switches, changes)
  return { json: switches }
}

type Name = keyof Switches
