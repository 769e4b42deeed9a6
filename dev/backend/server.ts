import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type AccessTokens, openAccessTokens } from './access-tokens.ts'
import { createAccounts } from './accounts.ts'
import { createClock } from './clock.ts'
import { openDatabase, type Run } from './database.ts'
import { type Answer, type AsCaller, type Claims, Refusal, type Request } from './exchange.ts'
import { createFiles, fileRefusal } from './files.ts'
import { createFunctions } from './functions.ts'
import { type Mail, Outbox } from './mails.ts'
import { createProcedures } from './procedures.ts'
import { LOCAL_PUBLISHABLE_KEY } from './publishable-key.ts'
import { publishRelease } from './releases.ts'
import { readSchema } from './schema.ts'
import { authRefusal, createSessions } from './sessions.ts'
import { answerSwitches, DEFAULT_SWITCHES, type Switches } from './switches.ts'
import { tableRefusal } from './table-query.ts'
import { createTables } from './tables.ts'
import { openWeb } from './web.ts'

/**
 * Stands in for the hosted backend on this machine: accounts, tables, procedures, files and edge functions, over a real
 * PostgreSQL that runs in this process. It answers what the program's clients send, and refuses everything else aloud.
 */

export interface BackendOptions {
  /** 0 takes any free port. */
  port?: number
  /** Where the data lies. Without it, everything is gone when the backend closes. */
  dataDir?: string
  /** Signs in whoever makes an account, as a hosted one does that asks nobody to confirm an address. */
  confirmsAtOnce?: boolean
  /** Called once requests are taken. They are answered as soon as the database is open. */
  onListening?: () => void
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
  /** For the other local services, which take the same access tokens. */
  readToken: AccessTokens['read']
  /** Runs one statement as the project's owner, past all policies. */
  sql: Run
  close(): Promise<void>
}

interface Service {
  answer(request: Request): Answer | Promise<Answer>
  /** Each service words a bad access token its own way, and the clients go by these words. */
  badToken(problem: 'expired' | 'invalid'): Refusal
}

export async function startBackend(options: BackendOptions = {}): Promise<Backend> {
  const { port = 54321, dataDir, confirmsAtOnce = false, onListening, print = () => {} } = options
  const switches: Switches = { ...DEFAULT_SWITCHES }
  const clock = createClock(switches)
  const outbox = new Outbox(print)

  // Whoever holds the port holds the data: it is taken first and given back last.
  const web = await openWeb(port, switches, print)
  onListening?.()
  const openData = async () => {
    const opened = await openDatabase(dataDir && join(dataDir, 'database'))
    return { database: opened, tokens: await openAccessTokens(opened, clock), schema: await readSchema(opened) }
  }
  const { database, tokens, schema } = await openData().catch(async (error) => {
    await web.close()
    throw error
  })
  const filesDirectory = dataDir ? join(dataDir, 'files') : await mkdtemp(join(tmpdir(), 'orvale-backend-'))

  const asCaller: AsCaller = ({ claims }, work) =>
    database.transaction(async (run) => {
      await run(
        `select set_config('role', $1, true), set_config('request.jwt.claims', $2, true),
           set_config('clock.offset_seconds', $3, true), set_config('search_path', 'clock, pg_catalog, public', true)`,
        [claims.role, claims, switches.clockOffsetSeconds],
      )
      return work(run)
    })

  const sessions = createSessions(tokens, clock, switches)
  const files = createFiles({ directory: filesDirectory, database, asCaller })
  const answerTables = createTables(schema, asCaller)
  const answerProcedures = createProcedures(schema, asCaller)
  const services: Record<string, Service> = {
    auth: {
      answer: createAccounts({ database, sessions, outbox, clock, backendUrl: web.url, confirmsAtOnce }),
      badToken: (problem) => authRefusal(403, 'bad_jwt', `invalid JWT: token is ${problem}`),
    },
    rest: {
      answer: (request) =>
        request.path[0] === 'rpc'
          ? answerProcedures({ ...request, path: request.path.slice(1) })
          : answerTables(request),
      badToken: (problem) =>
        problem === 'expired'
          ? tableRefusal(401, 'PGRST303', 'JWT expired')
          : tableRefusal(401, 'PGRST301', 'JWT invalid: wrong form or signature'),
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

  /** The hosted service wants its publishable key, except from edge functions' callers, who have signed in. */
  function identify({ headers }: Request, serviceName: string, service: Service): Claims {
    const sent = headers.authorization?.replace(/^Bearer /, '')
    const token = sent === LOCAL_PUBLISHABLE_KEY ? undefined : sent
    if (headers.apikey !== LOCAL_PUBLISHABLE_KEY && !(serviceName === 'functions' && token)) {
      throw new Refusal(401, { message: 'Invalid API key', hint: 'Double check the publishable key.' })
    }
    if (!token) return { role: 'anon' }
    const claims = tokens.read(token)
    if (typeof claims === 'string') throw service.badToken(claims)
    return claims
  }

  web.open(async (request) => {
    const [serviceName = '', version, ...path] = request.path
    if (serviceName === 'dev') {
      if (request.method === 'PUT' && version === 'releases') return publishRelease(request, { database, files })
      return answerSwitches(request, switches, outbox.mails)
    }
    const service = services[serviceName]
    if (!service || version !== 'v1') {
      throw new Refusal(404, { message: `The local backend has no /${request.path.join('/')}` })
    }
    const claims = isOpenToAll(serviceName, path) ? request.claims : identify(request, serviceName, service)
    return service.answer({ ...request, path, claims })
  })

  return {
    url: web.url,
    publishableKey: LOCAL_PUBLISHABLE_KEY,
    mails: outbox.mails,
    switches,
    readToken: tokens.read,
    sql: (sql, values) => database.transaction((run) => run(sql, values)),
    async close() {
      web.shut()
      await database.close()
      await web.close()
      if (!dataDir) await rm(filesDirectory, { recursive: true, force: true })
    },
  }
}

/** What a browser opens from a mail, for a sign-in, or in a release note, without any key. */
function isOpenToAll(service: string, [first, second]: string[]): boolean {
  if (service === 'auth') return ['verify', 'authorize', 'new-password'].includes(first ?? '')
  return service === 'storage' && first === 'object' && second === 'public'
}
