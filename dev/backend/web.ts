import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { PAGE_ORIGIN } from '#shared/page-origin.ts'
import { isFromHere, type Listening, listen, THIS_USER, USER_HEADER } from '../listen.ts'
import { createClock } from './clock.ts'
import { type Answer, Refusal, type Request } from './exchange.ts'
import { isCutOff, type Switches } from './switches.ts'

/** The HTTP side of the backend: reads requests, sends answers, explains errors, and obeys the switches. */

const LARGEST_BODY = 64 * 1024 * 1024

type Answerer = (request: Request) => Promise<Answer>

export interface Web extends Listening {
  /** Requests that came before wait for this. Once it is shut, every one is answered with 503. */
  open(answer: Answerer): void
  shut(): void
}

export async function openWeb(port: number, switches: Switches, print: (text: string) => void): Promise<Web> {
  let open: (answer: Answerer) => void = () => {}
  const opened = new Promise<Answerer>((resolve) => {
    open = resolve
  })
  let isShut = false
  const clock = createClock(switches)

  const server = createServer((incoming, response) => {
    respond(incoming, response).catch((error) => {
      printFault(error)
      response.destroy()
    })
  })

  async function respond(incoming: IncomingMessage, response: ServerResponse) {
    const address = new URL(incoming.url ?? '/', 'http://127.0.0.1')
    if (!isShut) response.setHeader(USER_HEADER, THIS_USER)
    response.setHeader('date', clock.date().toUTCString())

    const isSwitch = address.pathname.startsWith('/dev/')
    const obeys = !isSwitch && address.pathname.startsWith(switches.path)
    if (obeys && switches.delayMs > 0) await wait(switches.delayMs)
    if (obeys && isCutOff(switches, incoming.headers)) return void response.destroy()

    if (!isFromHere(incoming)) return void response.writeHead(403).end()
    // Any other page could sign in as whoever keeps a journal here. And no page may turn the switches or read the mails.
    if (!isSwitch) response.setHeader('access-control-allow-origin', PAGE_ORIGIN)
    if (incoming.method === 'OPTIONS') return allowPages(incoming, response)

    try {
      const request = await readRequest(incoming, address)
      if (obeys && switches.failWith) throw new Refusal(switches.failWith, { message: 'Switched to fail' })
      const answer = await opened
      if (isShut) throw new Refusal(503, { message: 'The local backend is ending' })
      send(response, await answer(request))
    } catch (error) {
      const clientLeft = !incoming.complete && !(error instanceof Refusal)
      if (clientLeft) return void response.destroy()
      send(response, explain(error, incoming))
    }
  }

  /** Refusals and PostgreSQL's errors are answers; anything else is a fault of this backend. */
  function explain(error: unknown, { headers }: IncomingMessage): Answer {
    if (error instanceof Refusal) return { status: error.status, json: error.body }
    if (isPostgresError(error)) {
      const { code, message, detail = null, hint = null } = error
      const isSignedIn = headers.authorization?.includes('.') ?? false
      return { status: statusOf(code, isSignedIn), json: { code, message, details: detail, hint } }
    }
    printFault(error)
    return { status: 500, json: { message: 'The local backend failed' } }
  }

  const printFault = (error: unknown) =>
    print(`The local backend failed: ${error instanceof Error ? error.stack : String(error)}`)

  return {
    ...(await listen(server, port)),
    open,
    shut() {
      isShut = true
    },
  }
}

function allowPages(incoming: IncomingMessage, response: ServerResponse) {
  response.writeHead(204, {
    'access-control-allow-headers': incoming.headers['access-control-request-headers'] ?? '*',
    'access-control-allow-methods': 'GET, POST, PATCH, DELETE',
    'access-control-allow-private-network': 'true',
    'access-control-max-age': '600',
  })
  response.end()
}

async function readRequest(incoming: IncomingMessage, address: URL): Promise<Request> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of incoming as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > LARGEST_BODY) throw new Refusal(413, { message: 'The body is too large' })
    chunks.push(chunk)
  }
  return {
    method: incoming.method ?? 'GET',
    path: address.pathname.slice(1).split('/').map(decodeName),
    query: address.searchParams,
    headers: incoming.headers,
    body: Buffer.concat(chunks),
    claims: { role: 'anon' },
  }
}

function decodeName(name: string): string {
  try {
    return decodeURIComponent(name)
  } catch {
    throw new Refusal(400, { message: 'The address is malformed' })
  }
}

function send(response: ServerResponse, { status = 200, json, writtenJson, html, file }: Answer) {
  const type = file?.type ?? (html ? 'text/html; charset=utf-8' : 'application/json; charset=utf-8')
  response.writeHead(status, { 'content-type': type })
  response.end(file?.bytes ?? html ?? writtenJson ?? (json === undefined ? undefined : JSON.stringify(json)))
}

interface PostgresError {
  code: string
  message: string
  detail?: string
  hint?: string
}

const isPostgresError = (error: unknown): error is PostgresError =>
  error instanceof Error && 'severity' in error && 'code' in error

function statusOf(code: string, isSignedIn: boolean): number {
  if (code === '42501') return isSignedIn ? 403 : 401
  if (code === '23503' || code === '23505') return 409
  return /^(22|23|42|P0001)/.test(code) ? 400 : 500
}
