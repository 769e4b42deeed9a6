import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { type ModelServer, ModelServerSettingError, readModelServer, tellWhoAnswers } from './ai-proxy/model-server.ts'
import { OpenElsewhereError } from './backend/database.ts'
import { Refusal } from './backend/exchange.ts'
import { LOCAL_PUBLISHABLE_KEY } from './backend/publishable-key.ts'
import { type Backend, startBackend } from './backend/server.ts'
import { DEFAULT_SWITCHES } from './backend/switches.ts'
import { openWeb } from './backend/web.ts'
import { isOwn, type Listening, THIS_USER, USER_HEADER } from './listen.ts'

/**
 * What stands in for the hosted services on this machine: the backend on port 54321 and the AI proxy on port 8787. Started by
 * "./orvale start", they end with it; started by hand, with Ctrl-C.
 */

/** Outside the application's own folder, which signing out deletes. */
const DATA = join(homedir(), '.local', 'share', 'orvale-local-backend')

// The application may start while the database is being opened: its first question waits for that. Making the database, at
// the very first start, can take longer than the application waits. And while another user's program holds the place of the AI
// service, it must not start at all.
const announce = () => process.send?.({ ready: true, publishableKey: LOCAL_PUBLISHABLE_KEY }, ignoreFailure)
/** A short start may have ended, which `disconnect` tells of below. */
const ignoreFailure = () => {}
const onListening = existsSync(DATA) ? () => isOwn(8787) && announce() : undefined

// The terminal may be closed while Orvale goes on. What is printed then is lost, and nothing else.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

const modelServer = readSettings()
let ending = false
let services = await openServices()

async function openServices(): Promise<Listening[]> {
  const backend = await startOrFind(54321, openBackend)
  // Only the process that holds the backend can read its access tokens. It has the AI service too.
  const aiProxy = await startOrFind(8787, 'readToken' in backend ? () => startAiService(backend.readToken) : undefined)
  console.log(`The local backend answers on ${backend.url}, the local AI proxy on ${aiProxy.url}.`)
  if (!('readToken' in backend)) void takeOverFrom(backend.url)
  return [backend, aiProxy]
}

/** Where its data is damaged, or the disk full, the journal beside it still opens, as it does without a connection. */
async function openBackend(): Promise<Listening & Pick<Backend, 'readToken'>> {
  try {
    return await startBackend({ dataDir: DATA, confirmsAtOnce: true, onListening, print: console.log })
  } catch (error) {
    if (isPortRefused(error)) throw error
    if (error instanceof OpenElsewhereError) {
      console.error(error.message)
      process.exit(1)
    }
    console.error(`The local backend can't open its data in ${DATA} (${error}). Is the disk full?
Your journal opens without it. Until that is mended, nothing is synced, and no AI reads what you write.`)
    const web = await openWeb(54321, DEFAULT_SWITCHES, console.log)
    web.open(() => Promise.reject(new Refusal(503, { message: 'The local backend has no data' })))
    return { ...web, readToken: () => 'invalid' }
  }
}

/** Of two starts in the same moment, the one that brought the services may be the one that ends. */
async function takeOverFrom(url: string) {
  while ((await userOfServices(url)) === THIS_USER) await wait(500)
  if (!ending) services = await openServices()
}

/**
 * Whose local services answer there, if any do. Asked while the lines above still wait for the services, so no constant could
 * hold it. This path answers also while a switch keeps all others silent.
 */
async function userOfServices(url: string): Promise<string | null> {
  const user = await fetch(`${url}/dev/`, { signal: AbortSignal.timeout(5000) }).then(
    (answer) => answer.headers.get(USER_HEADER),
    () => null,
  )
  // Another user's program may give itself our name.
  return user === THIS_USER && !isOwn(Number(new URL(url).port)) ? null : user
}

/** Before anything is started: a journal must not go where nobody meant it to. */
function readSettings(): ModelServer | null {
  try {
    return readModelServer(process.env)
  } catch (error) {
    if (!(error instanceof ModelServerSettingError)) throw error
    console.error(error.message)
    process.exit(1)
  }
}

/** Loaded only now: what it opens sealed requests with takes longer to load than the whole backend, for which the start waits. */
async function startAiService(readToken: Backend['readToken']) {
  const { startAiProxy } = await import('./ai-proxy/server.ts')
  const keepsLog = process.env.ORVALE_AI_TRACE === '1'
  const service = await startAiProxy({ readToken, modelServer, print: console.log, keepsLog })
  console.log(tellWhoAnswers(modelServer))
  return service
}

/**
 * A second start uses the services of the first, which name their user in every answer while they are open. Another user's
 * would keep this one's account in a home folder where it is lost. Those of a start that is just ending need a moment to give
 * the port back.
 */
async function startOrFind<Service extends Listening>(
  port: number,
  start?: () => Promise<Service>,
): Promise<Service | Listening> {
  const url = `http://127.0.0.1:${port}`
  const patience = Date.now() + 5000
  while (Date.now() < patience) {
    try {
      if (start) return await start()
    } catch (error) {
      if (!isPortRefused(error)) throw error
    }
    const user = await userOfServices(url)
    if (user === THIS_USER) return { url, close: async () => {} }
    if (user) {
      console.error(`Orvale is open already for ${decodeURIComponent(user)}. Quit it there first, then run this again.`)
      process.exit(1)
    }
    await wait(100)
  }
  console.error(`Another program uses port ${port}, which the local services need.`)
  process.exit(1)
}

/** Mostly another program has it. Windows also keeps some for itself, others after each restart. */
function isPortRefused(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).syscall === 'listen'
}

async function end() {
  if (ending) return
  ending = true
  await Promise.all(services.map((service) => service.close()))
  process.exit()
}

const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const
if (process.send) {
  // Ctrl-C reaches every process of the terminal, but the application may still have something to save.
  for (const signal of SIGNALS) process.on(signal, () => {})
  process.on('disconnect', end)
  if (process.connected) announce()
  else void end() // a short start has come and gone meanwhile
} else {
  for (const signal of SIGNALS) process.on(signal, end)
}
