/**
 * Imitates the hosted backend on this machine: accounts, tables, procedures, files and edge functions. The data is in a
 * real PostgreSQL that runs in this process. Only the requests that Orvale sends are supported. All others are refused
 * with a clear error.
 */

import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type AccessTokenSigner, createAccessTokenSigner } from './access-tokens.ts'
import { createAuthHandler } from './accounts.ts'
import { type Clock, createClock } from './clock.ts'
import { type Database, openDatabase, type RunSql } from './database.ts'
import { createEdgeFunctionHandler } from './edge-functions.ts'
import { createFileStorage, storageError } from './file-storage.ts'
import { startHttpServer } from './http-server.ts'
import { type Mail, Outbox } from './outbox.ts'
import { createProcedureHandler } from './procedures.ts'
import { LOCAL_PUBLISHABLE_KEY } from './publishable-key.ts'
import { publishRelease } from './releases.ts'
import {
  type BackendRequest,
  type BackendResponse,
  type Claims,
  HttpError,
  type TransactionAsCaller,
} from './request.ts'
import { readSchema } from './schema.ts'
import { authError, createSessionService } from './sessions.ts'
import { DEFAULT_SWITCHES, handleDevRequest, type Switches } from './switches.ts'
import { tableApiError } from './table-query.ts'
import { createTableHandler } from './tables.ts'

export interface BackendOptions {
  /** Use 0 for any free port. */
  port?: number
  /** The folder for the data. Without it, all data is lost when the backend closes. */
  dataDir?: string
  /** New users don't have to confirm their email address, and are signed in at once. */
  autoConfirmEmails?: boolean
  /** Called when the port is open. Requests are then accepted, but only answered once the database is open, too. */
  onListening?: () => void
  /** Prints mails and errors in the terminal. */
  print?: (text: string) => void
}

export interface Backend {
  url: string
  publishableKey: string
  /** The mails that the hosted backend would have sent, oldest first. */
  mails: readonly Mail[]
  /** Simulated problems, such as delays and errors. They can be changed at any time. */
  switches: Switches
  /** Checks an access token. The local AI service needs this, because it accepts the same tokens. */
  readToken: AccessTokenSigner['readClaims']
  /** Runs one SQL statement without any access restrictions. */
  sql: RunSql
  close(): Promise<void>
}

interface Service {
  handleRequest(request: BackendRequest): BackendResponse | Promise<BackendResponse>
  /**
   * Returns the error for an invalid access token. Each hosted service has its own text for it, and the clients
   * recognise the error by that text.
   */
  createTokenError(problem: 'expired' | 'invalid'): HttpError
}

export async function startBackend(options: BackendOptions = {}): Promise<Backend> {
  const { port = 54321, dataDir, autoConfirmEmails = false, onListening, print = () => {} } = options
  const switches: Switches = { ...DEFAULT_SWITCHES }
  const clock = createClock(switches)
  const outbox = new Outbox(print)

  // Open the port before the database, and close the port after the database. Only one process can have the port open,
  // so two processes never use the same data.
  const httpServer = await startHttpServer(port, switches, print)
  onListening?.()
  const { database, tokenSigner, schema } = await openStoredData(clock, dataDir).catch(async (error) => {
    await httpServer.close()
    throw error
  })
  const filesDirectory = dataDir ? join(dataDir, 'files') : await mkdtemp(join(tmpdir(), 'orvale-backend-'))

  const transactionAsCaller = createTransactionAsCaller(database, switches)
  const sessions = createSessionService(tokenSigner, clock, switches)
  const files = createFileStorage({ directory: filesDirectory, database, transactionAsCaller })
  const handleTableRequest = createTableHandler(schema, transactionAsCaller)
  const handleProcedureCall = createProcedureHandler(schema, transactionAsCaller)
  const services: Record<string, Service> = {
    auth: {
      handleRequest: createAuthHandler({
        database,
        sessions,
        outbox,
        clock,
        backendUrl: httpServer.url,
        autoConfirmEmails,
      }),
      createTokenError: (problem) => authError(403, 'bad_jwt', `invalid JWT: token is ${problem}`),
    },
    rest: {
      handleRequest(request) {
        const [first, ...path] = request.path
        return first === 'rpc' ? handleProcedureCall({ ...request, path }) : handleTableRequest(request)
      },
      createTokenError(problem) {
        if (problem === 'expired') return tableApiError(401, 'PGRST303', 'JWT expired')
        return tableApiError(401, 'PGRST301', 'JWT invalid: wrong form or signature')
      },
    },
    storage: {
      handleRequest: files.handleRequest,
      createTokenError: (problem) => storageError(403, 'Unauthorized', `jwt ${problem}`),
    },
    functions: {
      handleRequest: createEdgeFunctionHandler({ database, files, print }),
      createTokenError: () => new HttpError(401, { code: 401, message: 'Invalid JWT' }),
    },
  }

  /**
   * Returns who has sent the request. As on the hosted backend, each request must contain the publishable key. Only
   * calls of edge functions may contain an access token instead.
   */
  function authenticate({ headers }: BackendRequest, serviceName: string, service: Service): Claims {
    const bearerToken = headers.authorization?.replace(/^Bearer /, '')
    const accessToken = bearerToken === LOCAL_PUBLISHABLE_KEY ? undefined : bearerToken
    const isEdgeFunctionCall = serviceName === 'functions' && accessToken
    if (headers.apikey !== LOCAL_PUBLISHABLE_KEY && !isEdgeFunctionCall) {
      throw new HttpError(401, { message: 'Invalid API key', hint: 'Double check the publishable key.' })
    }
    if (!accessToken) return { role: 'anon' }
    const claims = tokenSigner.readClaims(accessToken)
    if (typeof claims === 'string') throw service.createTokenError(claims)
    return claims
  }

  httpServer.startAnswering(async (request) => {
    const [serviceName = '', version, ...path] = request.path
    if (serviceName === 'dev') {
      if (request.method === 'PUT' && version === 'releases') return publishRelease(request, { database, files })
      return handleDevRequest(request, switches, outbox.mails)
    }
    const service = services[serviceName]
    if (!service || version !== 'v1') {
      throw new HttpError(404, { message: `The local backend has no /${request.path.join('/')}` })
    }
    const claims = needsNoKey(serviceName, path) ? request.claims : authenticate(request, serviceName, service)
    return service.handleRequest({ ...request, path, claims })
  })

  return {
    url: httpServer.url,
    publishableKey: LOCAL_PUBLISHABLE_KEY,
    mails: outbox.mails,
    switches,
    readToken: tokenSigner.readClaims,
    sql: (sql, values) => database.transaction((runSql) => runSql(sql, values)),
    async close() {
      httpServer.rejectRequests()
      await database.close()
      await httpServer.close()
      if (!dataDir) await rm(filesDirectory, { recursive: true, force: true })
    },
  }
}

async function openStoredData(clock: Clock, dataDir?: string) {
  const database = await openDatabase(dataDir && join(dataDir, 'database'))
  const tokenSigner = await createAccessTokenSigner(database, clock)
  return { database, tokenSigner, schema: await readSchema(database) }
}

function createTransactionAsCaller(database: Database, switches: Switches): TransactionAsCaller {
  return ({ claims }, work) =>
    database.transaction(async (runSql) => {
      await runSql(
        `select set_config('role', $1, true), set_config('request.jwt.claims', $2, true),
           set_config('clock.offset_seconds', $3, true), set_config('search_path', 'clock, pg_catalog, public', true)`,
        [claims.role, claims, switches.clockOffsetSeconds],
      )
      return work(runSql)
    })
}

/**
 * Returns whether a request is allowed without an API key. Browsers send no key when they open links in mails, sign-in
 * pages and the images of release notes.
 */
function needsNoKey(serviceName: string, [first = '', second]: string[]): boolean {
  if (serviceName === 'auth') return ['verify', 'authorize', 'new-password'].includes(first)
  return serviceName === 'storage' && first === 'object' && second === 'public'
}
