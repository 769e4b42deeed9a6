import { mkdtemp, rm } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { openAccessTokens } from './access-tokens.ts'
import { createAccounts } from './accounts.ts'
import { createClock } from './clock.ts'
import { openDatabase, type Run } from './database.ts'
import { type Answer, type AsCaller, type Claims, jsonBody, Refusal, type Request } from './exchange.ts'
import { createFiles, fileRefusal } from './files.ts'
import { createFunctions } from './functions.ts'
import { type Mail, Outbox } from './mails.ts'
import { LOCAL_PUBLISHABLE_KEY } from './publishable-key.ts'
import { readSchema } from './schema.ts'
import { authRefusal, createSessions } from './sessions.ts'
import { SWITCHES_OFF, type Switches, setSwitches } from './switches.ts'
import { tableRefusal } from './table-query.ts'
import { createTables } from './tables.ts'

/**
 * Stands in for the hosted backend on this machine: accounts, tables, procedures, files and edge functions, over a real
 * PostgreSQL that runs in this process. It answers what the program's clients send, and refuses everything else aloud.
 */

export interface BackendOptions {
  /** 0 takes any free port. */
  port?: number
  /** Where the data lies. Without it, everything is gone when the backend closes. */
  dataDir?: string
  /** Takes the mails and notes that a person should see. */
  print?: (text: string) => void
}

export interface Backend {
  url: string
  publishableKey: string
  /** The mails it would have sent, oldest first. */
  mails: readonly Mail[]
  /** Change them at any time. */
  switches: Switches
  /** Runs one statement as the project's owner, past all policies. */
  sql: Run
  close(): Promise<void>
}

const LARGEST_BODY = 64 * 1024 * 1024

interface Service {
  answer(request: Request): Answer | Promise<Answer>
  /** Each service words a bad access token its own way, and the clients go by these words. */
  badToken(problem: 'expired' | 'invalid'): Refusal
}

export async function startBackend(options: BackendOptions = {}): Promise<Backend> {
  const { port = 54321, print = () => {} } = options
  const switches: Switches = { ...SWITCHES_OFF }
  const clock = createClock(switches)
  const outbox = new Outbox(print)

  // The port comes first: it keeps two backends from opening the same data.
  let handle = (_request: IncomingMessage, response: ServerResponse): void => {
    response.writeHead(503).end()
  }
  const server = createServer((request, response) => {
    response.setHeader('x-orvale-local-service', 'backend')
    handle(request, response)
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, '127.0.0.1', resolve)
  })
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  const filesDirectory = options.dataDir
    ? join(options.dataDir, 'files')
    : await mkdtemp(join(tmpdir(), 'orvale-backend-'))
  const database = await openDatabase(options.dataDir && join(options.dataDir, 'database'))
  const schema = await readSchema(database)
  const tokens = await openAccessTokens(database, clock.seconds)
  const sessions = createSessions(tokens, clock, switches)

  const asCaller: AsCaller = (request, work) =>
    database.transaction(async (run) => {
      await run(
        `select set_config('role', $1, true), set_config('request.jwt.claims', $2, true),
           set_config('request.headers', $3, true), set_config('clock.offset_seconds', $4, true),
           set_config('search_path', 'clock, pg_catalog, public', true)`,
        [
          request.claims.role,
          JSON.stringify(request.claims),
          JSON.stringify(request.headers),
          String(switches.clockOffsetSeconds),
        ],
      )
      return work(run)
    })

  const files = createFiles({ directory: filesDirectory, database, asCaller })
  const services: Record<string, Service> = {
    auth: {
      answer: createAccounts({ database, sessions, outbox, clock, address: () => url }),
      badToken: (problem) => authRefusal(403, 'bad_jwt', `invalid JWT: token is ${problem}`),
    },
    rest: {
      answer: createTables(schema, asCaller),
      badToken: (problem) =>
        problem === 'expired'
          ? tableRefusal(401, 'PGRST303', 'JWT expired')
          : tableRefusal(401, 'PGRST301', 'JWT invalid: no suitable key or wrong signature'),
    },
    storage: {
      answer: files.answer,
      badToken: (problem) => fileRefusal(403, 'Unauthorized', `jwt ${problem}`),
    },
    functions: {
      answer: createFunctions({ database, files, print }),
      badToken: () => new Refusal(401, { code: 401, message: 'Invalid JWT' }),
    },
  }

  async function answer(incoming: IncomingMessage, address: URL): Promise<Answer> {
    const [name = '', version, ...path] = address.pathname.slice(1).split('/').map(decodeURIComponent)
    const request: Request = {
      method: incoming.method ?? 'GET',
      path,
      query: address.searchParams,
      headers: incoming.headers,
      body: await readBody(incoming),
      claims: { role: 'anon' },
    }
    if (name === 'dev') return answerDeveloper(request, version)

    const service = services[name]
    if (!service || version !== 'v1')
      throw new Refusal(404, { message: `The local backend has no ${address.pathname}` })
    if (!isOpenToAll(name, request)) request.claims = identify(request, name, service)
    return service.answer(request)
  }

  /** The hosted service wants its publishable key with everything that does not come from a browser's address line. */
  function identify({ headers }: Request, name: string, service: Service): Claims {
    const token = headers.authorization?.replace(/^Bearer /, '')
    const hasToken = token !== undefined && token !== LOCAL_PUBLISHABLE_KEY
    const needsKey = name !== 'functions' || !hasToken
    if (needsKey && headers.apikey !== LOCAL_PUBLISHABLE_KEY) {
      throw new Refusal(401, { message: 'Invalid API key', hint: 'Double check the publishable key.' })
    }
    if (!hasToken) return { role: 'anon' }
    const claims = tokens.read(token)
    if (typeof claims === 'string') throw service.badToken(claims)
    return claims
  }

  /** For tests that run in another process: "GET /dev/mails", "PATCH /dev/switches". */
  function answerDeveloper(request: Request, what: string | undefined): Answer {
    if (request.headers.origin) throw new Refusal(403, { message: 'Web pages have no business here.' })
    const route = `${request.method} ${what}`
    if (route === 'GET mails') return { json: outbox.mails }
    if (route === 'PATCH switches') {
      try {
        setSwitches(switches, jsonBody(request))
      } catch (error) {
        throw error instanceof Refusal ? error : new Refusal(400, { message: (error as Error).message })
      }
      return { json: switches }
    }
    throw new Refusal(404, { message: `The local backend has no ${route}` })
  }

  handle = (incoming, response) => {
    void respond(incoming, response).catch((error) => {
      print(`The local backend failed: ${error instanceof Error ? error.stack : error}`)
      response.destroy()
    })
  }

  async function respond(incoming: IncomingMessage, response: ServerResponse) {
    const address = new URL(incoming.url ?? '/', url)
    const isDeveloper = address.pathname.startsWith('/dev/')
    const isSwitched = !isDeveloper && address.pathname.startsWith(switches.path)
    if (isSwitched && switches.delayMs > 0) await wait(switches.delayMs)
    if (isSwitched && switches.unreachable) return void response.destroy()

    // The window's page comes from another origin.
    if (!isDeveloper) response.setHeader('access-control-allow-origin', '*')
    if (incoming.method === 'OPTIONS') {
      response.writeHead(204, {
        'access-control-allow-headers': incoming.headers['access-control-request-headers'] ?? '*',
        'access-control-allow-methods': 'GET, POST, PATCH, DELETE',
        'access-control-allow-private-network': 'true',
        'access-control-max-age': '600',
      })
      return void response.end()
    }

    let result: Answer
    try {
      if (isSwitched && switches.failWith) throw new Refusal(switches.failWith, { message: 'Switched to fail' })
      result = await answer(incoming, address)
    } catch (error) {
      result = explain(error, incoming)
    }
    send(response, result)
  }

  /** Refusals and PostgreSQL's errors are answers; anything else is a fault of this backend and is printed. */
  function explain(error: unknown, { headers }: IncomingMessage): Answer {
    if (error instanceof Refusal) return { status: error.status, json: error.body }
    const { code, message, detail, hint } = error as { code?: string; message?: string; detail?: string; hint?: string }
    if (typeof code === 'string' && /^[0-9A-Z]{5}$/.test(code)) {
      const signedIn = headers.authorization?.includes('.') ?? false
      return {
        status: statusOf(code, signedIn),
        json: { code, message, details: detail ?? null, hint: hint ?? null },
      }
    }
    print(`The local backend failed: ${error instanceof Error ? error.stack : error}`)
    return { status: 500, json: { message: 'The local backend failed' } }
  }

  return {
    url,
    publishableKey: LOCAL_PUBLISHABLE_KEY,
    mails: outbox.mails,
    switches,
    sql: (sql, values) => database.transaction((run) => run(sql, values)),
    async close() {
      const closed = new Promise((resolve) => server.close(resolve))
      server.closeAllConnections()
      await closed
      await database.close()
      if (!options.dataDir) await rm(filesDirectory, { recursive: true, force: true })
    },
  }
}

/** Opened by a browser from a mail, a sign-in or a release note, which send no key. */
function isOpenToAll(service: string, { path }: Request): boolean {
  if (service === 'auth') return path[0] === 'verify' || path[0] === 'authorize'
  return service === 'storage' && path[0] === 'object' && path[1] === 'public'
}

function statusOf(code: string, signedIn: boolean): number {
  if (code === '42501') return signedIn ? 403 : 401
  if (code === '23503' || code === '23505') return 409
  return /^(22|23|42|P0001)/.test(code) ? 400 : 500
}

async function readBody(incoming: IncomingMessage): Promise<Buffer> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of incoming as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > LARGEST_BODY) throw new Refusal(413, { message: 'The body is too large' })
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

function send(response: ServerResponse, { status = 200, headers, json, writtenJson, html, file }: Answer) {
  if (file) response.setHeader('content-type', file.type)
  else if (html) response.setHeader('content-type', 'text/html; charset=utf-8')
  else response.setHeader('content-type', 'application/json; charset=utf-8')
  response.writeHead(status, headers)
  response.end(file?.bytes ?? html ?? writtenJson ?? (json === undefined ? undefined : JSON.stringify(json)))
}
