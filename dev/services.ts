/**
 * Starts the local services, which replace the hosted ones during development: the backend on port 54321 and the AI
 * service on port 8787. If `./orvale` has started them, they end together with it. Otherwise, end them with Ctrl+C.
 */

import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import {
  describeModelServer,
  type ModelServer,
  ModelServerSettingError,
  readModelServerSettings,
} from './ai-proxy/model-server.ts'
import { OpenOnOtherComputerError } from './backend/database.ts'
import { startHttpServer } from './backend/http-server.ts'
import { LOCAL_PUBLISHABLE_KEY } from './backend/publishable-key.ts'
import { HttpError } from './backend/request.ts'
import { type Backend, startBackend } from './backend/server.ts'
import { DEFAULT_SWITCHES } from './backend/switches.ts'
import { isTrustedPort, type LocalServer, THIS_USER, USER_HEADER } from './listen.ts'

/**
 * The folder for the backend's data. It is outside of the application's own folder, which is deleted when the user
 * signs out.
 */
const DATA_DIR = join(homedir(), '.local', 'share', 'orvale-local-backend')

const BACKEND_PORT = 54321
const AI_SERVICE_PORT = 8787

const isFirstStart = !existsSync(DATA_DIR)

// Printing fails if the terminal was closed while Orvale is running. Ignore that.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {})

const modelServer = readModelServerOrExit()
let isShuttingDown = false
// This line already runs the functions below. So they can't use constants that are declared after it.
let services = await openServices()

async function openServices(): Promise<LocalServer[]> {
  const backend = await startOrFindService(BACKEND_PORT, openBackend)
  const runsInThisProcess = 'readToken' in backend
  // Only the process that runs the backend can check access tokens, so it must also run the AI service.
  const startAiService = runsInThisProcess ? () => startAiServiceAndPrintModels(backend.readToken) : undefined
  const aiService = await startOrFindService(AI_SERVICE_PORT, startAiService)
  console.log(`The local backend answers on ${backend.url}, the local AI proxy on ${aiService.url}.`)
  if (!runsInThisProcess) void startServicesAfterOthersEnd(backend.url)
  return [backend, aiService]
}

/**
 * Called when the backend's port is open. The application can then start, and its first request waits for the database.
 */
function startApplicationEarly() {
  // At the first start, creating the database can take longer than the application waits for a response.
  if (isFirstStart) return
  // If another user's program has taken the port of the AI service, the application would send the journal to it.
  if (!isTrustedPort(AI_SERVICE_PORT)) return
  reportReady()
}

/** Tells `./orvale` to start the application. */
function reportReady() {
  // Sending fails if `./orvale` has already ended. The "disconnect" event handles that.
  const ignoreFailure = () => {}
  process.send?.({ ready: true, publishableKey: LOCAL_PUBLISHABLE_KEY }, ignoreFailure)
}

/**
 * Starts the backend. If its data can't be opened, starts a server that responds to all requests with an error. The
 * journal can then still be used, as if there were no internet connection.
 */
async function openBackend(): Promise<LocalServer & Pick<Backend, 'readToken'>> {
  try {
    return await startBackend({
      dataDir: DATA_DIR,
      autoConfirmEmails: true,
      onListening: startApplicationEarly,
      print: console.log,
    })
  } catch (error) {
    if (isPortUnavailable(error)) throw error
    if (error instanceof OpenOnOtherComputerError) exitWithError(error.message)
    console.error(`The local backend can't open its data in ${DATA_DIR} (${error}). Is the disk full?
Your journal opens without it. Until that is mended, nothing is synced, and no AI reads what you write.`)
    const httpServer = await startHttpServer(BACKEND_PORT, DEFAULT_SWITCHES, console.log)
    httpServer.startAnswering(() => Promise.reject(new HttpError(503, { message: 'The local backend has no data' })))
    return { ...httpServer, readToken: () => 'invalid' }
  }
}

/**
 * Waits until the process that runs the local services has ended, and then starts them in this process. If Orvale is
 * started twice at the same moment, one of the two programs exits, and its local services end with it. The other
 * program then needs new ones.
 */
async function startServicesAfterOthersEnd(url: string) {
  while ((await fetchOwnerOfLocalServices(url)) === THIS_USER) await wait(500)
  if (!isShuttingDown) services = await openServices()
}

/**
 * Returns the user whose local services run at a URL, or null if there are none. Requests a path under "/dev/", because
 * these paths respond even while the backend simulates a failure.
 */
async function fetchOwnerOfLocalServices(url: string): Promise<string | null> {
  const response = await fetch(`${url}/dev/`, { signal: AbortSignal.timeout(5000) }).catch(() => null)
  const user = response?.headers.get(USER_HEADER) ?? null
  // Another user's program could pretend to belong to this user. So also check who has opened the port.
  const isImpostor = user === THIS_USER && !isTrustedPort(Number(new URL(url).port))
  return isImpostor ? null : user
}

/**
 * Reads the settings for a model server from the environment variables. If a setting is wrong, exits before anything is
 * started, because the journal could otherwise be sent to the wrong server.
 */
function readModelServerOrExit(): ModelServer | null {
  try {
    return readModelServerSettings(process.env)
  } catch (error) {
    if (error instanceof ModelServerSettingError) exitWithError(error.message)
    throw error
  }
}

/**
 * Starts the AI service. Its code is imported only after the backend has started, because the application is waiting
 * for the backend. The AI service's decryption library alone takes longer to load than the whole backend.
 */
async function startAiServiceAndPrintModels(readToken: Backend['readToken']) {
  const { startAiProxy } = await import('./ai-proxy/server.ts')
  const keepsLog = process.env.ORVALE_AI_TRACE === '1'
  const service = await startAiProxy({ readToken, modelServer, print: console.log, keepsLog })
  console.log(describeModelServer(modelServer))
  return service
}

/**
 * Starts a service, or returns the one that this user has already started. Without `start`, only looks for a running
 * service. Exits if another user has started the service, because this user's account would then be stored in the other
 * user's home folder. Tries for 5 seconds, because a service that is shutting down still uses the port.
 */
async function startOrFindService<Service extends LocalServer>(
  port: number,
  start?: () => Promise<Service>,
): Promise<Service | LocalServer> {
  const url = `http://127.0.0.1:${port}`
  const deadline = Date.now() + 5000
  while (Date.now() < deadline) {
    const service = start && (await startIfPortIsFree(start))
    if (service) return service
    const owner = await fetchOwnerOfLocalServices(url)
    if (owner === THIS_USER) return { url, close: async () => {} }
    if (owner) {
      exitWithError(
        `Orvale is open already for ${decodeURIComponent(owner)}. Quit it there first, then run this again.`,
      )
    }
    await wait(100)
  }
  exitWithError(`Another program uses port ${port}, which the local services need.`)
}

async function startIfPortIsFree<Service>(start: () => Promise<Service>): Promise<Service | null> {
  try {
    return await start()
  } catch (error) {
    if (isPortUnavailable(error)) return null
    throw error
  }
}

function exitWithError(message: string): never {
  console.error(message)
  process.exit(1)
}

/**
 * Returns whether a service couldn't open its port. Usually another program uses the port. Windows also reserves some
 * ports for itself, and different ones after each restart.
 */
function isPortUnavailable(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).syscall === 'listen'
}

async function shutDown() {
  if (isShuttingDown) return
  isShuttingDown = true
  await Promise.all(services.map((service) => service.close()))
  process.exit()
}

const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'] as const
if (process.send) {
  // Ctrl+C in the terminal also reaches this process. Ignore it, because the application may still be saving. This
  // process ends when `./orvale` ends.
  for (const signal of SIGNALS) process.on(signal, () => {})
  process.on('disconnect', shutDown)
  if (process.connected) reportReady()
  else void shutDown() // `./orvale` has already ended
} else {
  for (const signal of SIGNALS) process.on(signal, shutDown)
}
