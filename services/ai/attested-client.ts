/**
 * The sealed channel to the AI service. The hosted service proves what runs there before a word is sent, and only that can
 * open what was sealed. The service on one's own machine, in development, is sealed alike but proves nothing.
 */

import { randomBytes } from 'node:crypto'
import type { Transport } from 'ehbp'
import { isDev, isLocalSupabaseUrl as isOnThisMachine } from '#config/environment.ts'
import { rejectOnAbort } from '../abort.ts'

export interface AttestedClient {
  ready(): Promise<void>
  /** The path is relative to the address that the client was made for. */
  fetch(path: string, init: RequestInit): Promise<Response>
  /** What the window shows as proof. */
  getVerificationDocument(): unknown
}

/** Proving takes seconds. A connection that died meanwhile must not keep everyone waiting for ever. */
const READY_PATIENCE_MS = 60_000

const clients = new Map<string, Promise<AttestedClient>>()
let longAnswers: Promise<void> | undefined

/** One client and one proof for all requests to an address. After a failure the next request tries afresh. */
export async function getSecureClient(proxyUrl: string, signal: AbortSignal): Promise<AttestedClient> {
  const baseUrl = getTinfoilProxyBaseUrl(proxyUrl)
  let ready = clients.get(baseUrl)
  if (!ready) {
    ready = prepareClient(baseUrl)
    clients.set(baseUrl, ready)
    ready.catch(() => clients.delete(baseUrl))
  }
  return rejectOnAbort(ready, signal)
}

export function getTinfoilProxyBaseUrl(proxyUrl: string): string {
  if (!proxyUrl) throw new Error('proxyUrl is required')
  return `${proxyUrl.replace(/\/+$/, '')}/`
}

async function prepareClient(baseUrl: string): Promise<AttestedClient> {
  longAnswers ??= allowLongAnswers()
  await longAnswers
  const client = isDev && isOnThisMachine(baseUrl) ? localClient(baseUrl) : await provingClient(baseUrl)
  await rejectOnAbort(client.ready(), AbortSignal.timeout(READY_PATIENCE_MS))
  return client
}

async function provingClient(baseURL: string): Promise<AttestedClient> {
  const { SecureClient } = await import('tinfoil')
  // Left alone, the library keeps a secret in the home folder and shares it with other programs.
  return new SecureClient({ baseURL, userCacheSecret: randomBytes(32).toString('hex') })
}

/** The service makes new keys at each start, so a request that it can't open is sealed again with the present one. */
function localClient(baseUrl: string): AttestedClient {
  let transport: Transport
  const fetchKey = async () => {
    const { Transport } = await import('ehbp')
    transport = await Transport.create(baseUrl, { signal: AbortSignal.timeout(READY_PATIENCE_MS) })
  }
  return {
    ready: fetchKey,
    async fetch(path, init) {
      const { KeyConfigMismatchError } = await import('ehbp')
      const url = baseUrl + path
      try {
        return await transport.request(url, init)
      } catch (error) {
        if (!(error instanceof KeyConfigMismatchError)) throw error
        await fetchKey()
        return transport.request(url, init)
      }
    },
    getVerificationDocument() {
      throw new Error('The AI service on this machine proves nothing')
    },
  }
}

/**
 * Node.js gives up a request after five minutes without a word, and a model may think for ten. It offers no setting, but its
 * connections are made by an object that can be replaced, once a first `fetch` has put it there. So every request of this
 * program has a time limit of its own.
 */
async function allowLongAnswers(): Promise<void> {
  await fetch('data:,')
  const connections = globalThis as { [place: symbol]: object | undefined }
  // Which place counts depends on the version. One that only leads to the other takes no such options.
  for (const place of [Symbol.for('undici.globalDispatcher.1'), Symbol.for('undici.globalDispatcher.2')]) {
    const Dispatcher = connections[place]?.constructor as (new (options: object) => object) | undefined
    try {
      if (Dispatcher) connections[place] = new Dispatcher({ headersTimeout: 0, bodyTimeout: 0 })
    } catch {}
  }
}
