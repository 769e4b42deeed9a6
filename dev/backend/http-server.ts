/**
 * The HTTP server of the backend. It parses requests, sends responses and errors, and can simulate problems such as
 * delays.
 */

import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { PAGE_ORIGIN } from '#shared/page-origin.ts'
import { isFromThisUser, type LocalServer, listen, THIS_USER, USER_HEADER } from '../listen.ts'
import { type Clock, createClock } from './clock.ts'
import { type BackendRequest, type BackendResponse, HttpError } from './request.ts'
import { isConnectionCut, type Switches } from './switches.ts'

const MAX_BODY_BYTES = 64 * 1024 * 1024

type RequestHandler = (request: BackendRequest) => Promise<BackendResponse>

export interface HttpServer extends LocalServer {
  /** Sets the function that handles requests. Requests that arrive before this call wait for it. */
  startAnswering(handleRequest: RequestHandler): void
  /** Makes the server respond to all further requests with status 503. */
  rejectRequests(): void
}

/** What all requests to a running server share. */
interface ServerState {
  switches: Switches
  clock: Clock
  requestHandler: Promise<RequestHandler>
  isClosing: boolean
  printError: (error: unknown) => void
}

export async function startHttpServer(
  port: number,
  switches: Switches,
  print: (text: string) => void,
): Promise<HttpServer> {
  let startAnswering: (handleRequest: RequestHandler) => void = () => {}
  const requestHandler = new Promise<RequestHandler>((resolve) => {
    startAnswering = resolve
  })
  const printError = (error: unknown) =>
    print(`The local backend failed: ${error instanceof Error ? error.stack : String(error)}`)
  const clock = createClock(switches)
  const state: ServerState = { switches, clock, requestHandler, isClosing: false, printError }

  const server = createServer((incoming, response) => {
    respond(incoming, response, state).catch((error) => {
      printError(error)
      response.destroy()
    })
  })
  return {
    ...(await listen(server, port)),
    startAnswering,
    rejectRequests() {
      state.isClosing = true
    },
  }
}

async function respond(incoming: IncomingMessage, response: ServerResponse, state: ServerState) {
  const { switches, clock } = state
  const url = new URL(incoming.url ?? '/', 'http://127.0.0.1')
  if (!state.isClosing) response.setHeader(USER_HEADER, THIS_USER)
  response.setHeader('date', clock.now().toUTCString())

  const isDevRequest = url.pathname.startsWith('/dev/')
  const canBeDisturbed = !isDevRequest && url.pathname.startsWith(switches.path)
  if (canBeDisturbed && switches.delayMs > 0) await wait(switches.delayMs)
  if (canBeDisturbed && isConnectionCut(switches, incoming.headers)) return void response.destroy()

  if (!isFromThisUser(incoming)) return void response.writeHead(403).end()
  // Let only Orvale's page read responses. Otherwise any website could sign in to the user's account. No page may use
  // the URLs under "/dev/", which return mails and simulate problems.
  if (!isDevRequest) response.setHeader('access-control-allow-origin', PAGE_ORIGIN)
  if (incoming.method === 'OPTIONS') return sendPreflightResponse(incoming, response)

  try {
    const request = await readRequest(incoming, url)
    if (canBeDisturbed && switches.failWith) throw new HttpError(switches.failWith, { message: 'Switched to fail' })
    const handleRequest = await state.requestHandler
    if (state.isClosing) throw new HttpError(503, { message: 'The local backend is ending' })
    sendResponse(response, await handleRequest(request))
  } catch (error) {
    const clientLeft = !incoming.complete && !(error instanceof HttpError)
    if (clientLeft) return void response.destroy()
    sendResponse(response, toErrorResponse(error, incoming, state.printError))
  }
}

/**
 * Converts an error to a response. `HttpError` and errors of PostgreSQL are sent to the client. All others are bugs in
 * this backend, and are printed.
 */
function toErrorResponse(
  error: unknown,
  { headers }: IncomingMessage,
  printError: ServerState['printError'],
): BackendResponse {
  if (error instanceof HttpError) return { status: error.status, json: error.body }
  if (isPostgresError(error)) {
    const { code, message, detail = null, hint = null } = error
    const isSignedIn = headers.authorization?.includes('.') ?? false
    return { status: postgresErrorStatus(code, isSignedIn), json: { code, message, details: detail, hint } }
  }
  printError(error)
  return { status: 500, json: { message: 'The local backend failed' } }
}

function sendPreflightResponse(incoming: IncomingMessage, response: ServerResponse) {
  response.writeHead(204, {
    'access-control-allow-headers': incoming.headers['access-control-request-headers'] ?? '*',
    'access-control-allow-methods': 'GET, POST, PATCH, DELETE',
    'access-control-allow-private-network': 'true',
    'access-control-max-age': '600',
  })
  response.end()
}

async function readRequest(incoming: IncomingMessage, url: URL): Promise<BackendRequest> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of incoming as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > MAX_BODY_BYTES) throw new HttpError(413, { message: 'The body is too large' })
    chunks.push(chunk)
  }
  return {
    method: incoming.method ?? 'GET',
    path: url.pathname.slice(1).split('/').map(decodePathPart),
    query: url.searchParams,
    headers: incoming.headers,
    body: Buffer.concat(chunks),
    claims: { role: 'anon' },
  }
}

function decodePathPart(name: string): string {
  try {
    return decodeURIComponent(name)
  } catch {
    throw new HttpError(400, { message: 'The address is malformed' })
  }
}

function sendResponse(response: ServerResponse, { status = 200, json, jsonText, html, file }: BackendResponse) {
  const type = file?.type ?? (html ? 'text/html; charset=utf-8' : 'application/json; charset=utf-8')
  response.writeHead(status, { 'content-type': type })
  response.end(file?.bytes ?? html ?? jsonText ?? JSON.stringify(json))
}

interface PostgresError {
  code: string
  message: string
  detail?: string
  hint?: string
}

const isPostgresError = (error: unknown): error is PostgresError =>
  error instanceof Error && 'severity' in error && 'code' in error

const PERMISSION_DENIED = '42501'
const FOREIGN_KEY_VIOLATION = '23503'
const UNIQUE_VIOLATION = '23505'
/** PostgreSQL's codes for invalid values, violated constraints, wrong SQL, and errors raised by our own functions. */
const CAUSED_BY_CLIENT = /^(22|23|42|P0001)/

function postgresErrorStatus(code: string, isSignedIn: boolean): number {
  if (code === PERMISSION_DENIED) return isSignedIn ? 403 : 401
  if (code === FOREIGN_KEY_VIOLATION || code === UNIQUE_VIOLATION) return 409
  return CAUSED_BY_CLIENT.test(code) ? 400 : 500
}
