/**
 * Creates clients of the hosted backend for the main process and the workers. A client uses the access token that it is
 * given and never renews it, because only the window signs in and renews the session.
 *
 * The client library repeats failed reads for seven seconds. Add `.retry(false)` to a request if the user waits for its
 * result.
 */

import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import { NO_CONNECTION_MESSAGE, rejectHtmlResponse } from '#shared/no-connection.ts'
import { abortBodyWithSignal, combineSignals } from '../abort.ts'
import { getSyncIssue } from './errors.ts'

export type BackendClient = SupabaseClient

/** Tells the backend that this program encrypts rows in format 2. */
export const SYNC_CRYPTO_HEADERS = { 'x-orvale-sync-format': '2' }

export const SYNC_REQUEST_TIMEOUT_MS = 60_000
const FORMAT_CHECK_TIMEOUT_MS = 15_000

/** Replaces the WebSocket class that the Supabase library requires for live updates. We don't use live updates. */
class UnusedWebSocket {
  constructor() {
    throw new Error('Live updates of the backend are not used')
  }
}

export function createBackendClient(options: {
  url: string
  publishableKey: string
  /** If the work can last longer than a token is valid, pass a function that returns the current token. */
  accessToken: string | (() => string)
  timeoutMs?: number
}): BackendClient {
  const { accessToken } = options
  return createClient(options.url, options.publishableKey, {
    accessToken: async () => (typeof accessToken === 'string' ? accessToken : accessToken()),
    global: { headers: SYNC_CRYPTO_HEADERS, fetch: createTimeoutFetch(options.timeoutMs ?? SYNC_REQUEST_TIMEOUT_MS) },
    realtime: { transport: UnusedWebSocket as never },
  })
}

/**
 * Thrown when the backend can't be reached. Its message asks users to check their connection, so that they don't look
 * for a mistake in what they have typed.
 */
export class BackendUnreachableError extends Error {
  override readonly name = 'BackendUnreachableError'

  constructor() {
    super(NO_CONNECTION_MESSAGE)
  }
}

/** The status is 0 if there was no response. */
const isUnreachableStatus = (status: number) => status === 0 || status >= 500

/**
 * Returns the error to throw for a failed request. Hides the message of a server error, which may be a whole web page.
 */
export function toRequestError({ error, status }: { error: { message: string }; status: number }): Error {
  return isUnreachableStatus(status) ? new BackendUnreachableError() : new Error(error.message)
}

/**
 * Throws unless the backend supports format 2 of encrypted rows. Call this before writing to the backend. Otherwise,
 * devices with an older version of the program would get rows that they can't read.
 */
export async function assertRemoteCryptoV2(client: BackendClient): Promise<void> {
  const { data, error, status } = await client
    .rpc('orvale_sync_format')
    .abortSignal(AbortSignal.timeout(FORMAT_CHECK_TIMEOUT_MS))
  if (isUnreachableStatus(status)) throw new BackendUnreachableError()
  // The token has expired, so the format could not be checked. The caller can try again with a new token.
  if (error && status === 401) throw new Error(error.message)
  if (error || data !== 2) throw new Error('Orvale update is not available on this server yet')
}

const TIMED_OUT = 'Supabase request timed out'
const TOO_LARGE = 'The answer of the backend is too large'
/** PostgreSQL's error code for a statement that took too long. */
const STATEMENT_TIMEOUT = '57014'

/** Returns whether a request failed because it was too slow or too large. It may succeed with fewer rows. */
export function shouldRetryWithFewerRows(error: unknown): boolean {
  const { message, code } = getSyncIssue(error)
  return code === STATEMENT_TIMEOUT || message.includes(TIMED_OUT) || message.includes(TOO_LARGE)
}

/** Larger than any page of rows and any image. */
const MAX_RESPONSE_BYTES = 64 * 1024 * 1024

/** Makes the body fail when it gets too large. Without a limit, an endless response would fill the memory. */
export function limitBodySize(response: Response, maxBytes = MAX_RESPONSE_BYTES): Response {
  if (!response.body) return response
  let receivedBytes = 0
  const sizeLimit = new TransformStream<Uint8Array, Uint8Array>({
    transform(chunk, body) {
      receivedBytes += chunk.byteLength
      if (receivedBytes > maxBytes) throw new Error(TOO_LARGE)
      body.enqueue(chunk)
    },
  })
  return new Response(response.body.pipeThrough(sizeLimit), response)
}

/** Returns a `fetch` function with a timeout. The timeout and the caller's signal also apply while the body is read. */
export function createTimeoutFetch(timeoutMs: number): typeof fetch {
  return async (input, init) => {
    const callerSignal = init?.signal ?? (input instanceof Request ? input.signal : null)
    const combined = combineSignals([callerSignal], timeoutMs, `${TIMED_OUT} after ${timeoutMs}ms`)
    try {
      const response = rejectHtmlResponse(await fetch(input, { ...init, signal: combined.signal }))
      return abortBodyWithSignal(limitBodySize(response), combined)
    } catch (error) {
      combined.release()
      throw error
    }
  }
}
