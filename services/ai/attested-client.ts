/**
 * Creates the clients that send encrypted requests to the AI service. The hosted service first proves which program it
 * runs (attestation), and only that program can decrypt the requests. The local AI service, used in development, also
 * receives encrypted requests, but has no attestation.
 */

import { randomBytes } from 'node:crypto'
import type { Transport } from 'ehbp'
import { isDev, isLocalSupabaseUrl as isLocalUrl } from '#config/environment.ts'
import { rejectOnAbort } from '../abort.ts'

export interface AttestedClient {
  ready(): Promise<void>
  /** The path is relative to the client's base URL. */
  fetch(path: string, init: RequestInit): Promise<Response>
  /** Returns the attestation, which proves what program the AI service is running. The window shows it to the user. */
  getVerificationDocument(): unknown
}

/**
 * Limits how long a client may take to get ready. Without a limit, a lost connection would block all requests forever.
 */
const READY_TIMEOUT_MS = 60_000

const clients = new Map<string, Promise<AttestedClient>>()
let disablingFetchTimeouts: Promise<void> | undefined

/**
 * Returns the client for a URL. All requests to this URL share it. If the client can't be created, the next request
 * tries again.
 */
export async function getSecureClient(proxyUrl: string, signal: AbortSignal): Promise<AttestedClient> {
  const baseUrl = getTinfoilProxyBaseUrl(proxyUrl)
  let ready = clients.get(baseUrl)
  if (!ready) {
    ready = createReadyClient(baseUrl)
    clients.set(baseUrl, ready)
    ready.catch(() => clients.delete(baseUrl))
  }
  return rejectOnAbort(ready, signal)
}

export function getTinfoilProxyBaseUrl(proxyUrl: string): string {
  if (!proxyUrl) throw new Error('proxyUrl is required')
  return `${proxyUrl.replace(/\/+$/, '')}/`
}

async function createReadyClient(baseUrl: string): Promise<AttestedClient> {
  disablingFetchTimeouts ??= disableFetchTimeouts()
  await disablingFetchTimeouts
  const client = isDev && isLocalUrl(baseUrl) ? createLocalClient(baseUrl) : await createAttestedClient(baseUrl)
  await rejectOnAbort(client.ready(), AbortSignal.timeout(READY_TIMEOUT_MS))
  return client
}

async function createAttestedClient(baseURL: string): Promise<AttestedClient> {
  const { SecureClient } = await import('tinfoil')
  // Without a secret of ours, the library would store one in the home folder and share it with other programs.
  return new SecureClient({ baseURL, userCacheSecret: randomBytes(32).toString('hex') })
}

/**
 * Creates a client for the local AI service. That service has a new key after each start. If it can't decrypt a
 * request, the client fetches the new key and sends the request again.
 */
function createLocalClient(baseUrl: string): AttestedClient {
  let transport: Transport
  const connectWithCurrentKey = async () => {
    const { Transport } = await import('ehbp')
    transport = await Transport.create(baseUrl, { signal: AbortSignal.timeout(READY_TIMEOUT_MS) })
  }
  return {
    ready: connectWithCurrentKey,
    async fetch(path, init) {
      const { KeyConfigMismatchError } = await import('ehbp')
      const url = baseUrl + path
      try {
        return await transport.request(url, init)
      } catch (error) {
        if (!(error instanceof KeyConfigMismatchError)) throw error
        await connectWithCurrentKey()
        return transport.request(url, init)
      }
    },
    getVerificationDocument() {
      throw new Error('The AI service on this machine proves nothing')
    },
  }
}

/**
 * The global variables in which Node.js keeps the dispatchers of `fetch`, which open its connections. Older versions
 * use the first one, and Node.js 26 uses the second.
 */
const DISPATCHER_KEYS = [Symbol.for('undici.globalDispatcher.1'), Symbol.for('undici.globalDispatcher.2')]

/** Node.js creates the dispatchers when `fetch` is first called. This URL needs no connection. */
const createFetchDispatchers = () => fetch('data:,')

/**
 * Removes the time limits of `fetch` in this process. Node.js ends a request after five minutes without data, but a
 * model may think for ten minutes. There is no setting for this, so we replace the dispatchers, which are the objects
 * that open the connections of `fetch`. Every request in this program therefore needs a timeout of its own.
 */
async function disableFetchTimeouts(): Promise<void> {
  await createFetchDispatchers()
  const dispatchers = globalThis as { [key: symbol]: object | undefined }
  for (const key of DISPATCHER_KEYS) {
    const Dispatcher = dispatchers[key]?.constructor as (new (options: object) => object) | undefined
    try {
      if (Dispatcher) dispatchers[key] = new Dispatcher({ headersTimeout: 0, bodyTimeout: 0 })
    } catch {
      // In Node.js 26, the constructor of the first dispatcher rejects these options. That does no harm, because this
      // dispatcher only forwards requests to the second one.
    }
  }
}
