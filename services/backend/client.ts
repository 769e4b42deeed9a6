/**
 * The one owner of the hosted backend's client library outside the window. The window alone signs in and refreshes the
 * session; everyone here is given an access token and uses it as it is.
 *
 * The library repeats failed reads for seven seconds. Where a person waits for the answer, put `.retry(false)` on the
 * request.
 */

import { createClient, type SupabaseClient } from '@supabase/supabase-js'
import { NO_CONNECTION_MESSAGE, rejectHtmlResponse } from '#shared/no-connection.ts'
import { abortBodyWithSignal, combineSignals } from '../abort.ts'
import { getSyncIssue } from './errors.ts'

export type BackendClient = SupabaseClient

/** Tells the backend that this program writes record envelopes of format 2. */
export const SYNC_CRYPTO_HEADERS = { 'x-orvale-sync-format': '2' }

export const SYNC_REQUEST_TIMEOUT_MS = 60_000
const FORMAT_CHECK_TIMEOUT_MS = 15_000

/** The library insists on a transport for live updates, which nobody subscribes to. */
class NoTransport {
  constructor() {
    throw new Error('Live updates of the backend are not used')
  }
}

export function createBackendClient(options: {
  url: string
  publishableKey: string
  /** Or how to ask for the present one, where the work lasts longer than a token. */
  accessToken: string | (() => string)
  timeoutMs?: number
}): BackendClient {
  const { accessToken } = options
  return createClient(options.url, options.publishableKey, {
    accessToken: async () => (typeof accessToken === 'string' ? accessToken : accessToken()),
    global: { headers: SYNC_CRYPTO_HEADERS, fetch: createTimeoutFetch(options.timeoutMs ?? SYNC_REQUEST_TIMEOUT_MS) },
    realtime: { transport: NoTransport as never },
  })
}

/** Whoever waits should look at the connection, or try again later, but not doubt what they typed. */
export class BackendUnreachableError extends Error {
  override readonly name = 'BackendUnreachableError'

  constructor() {
    super(NO_CONNECTION_MESSAGE)
  }
}

/** No answer came, or only that the backend is in trouble, which may be a whole web page. */
const isUnreachable = (status: number) => status === 0 || status >= 500

/** What the library says of a failed request. */
export function requestFailure({ error, status }: { error: { message: string }; status: number }): Error {
  return isUnreachable(status) ? new BackendUnreachableError() : new Error(error.message)
}

/** Nothing may be written to a backend that doesn't know the envelopes: older devices would read them as garbage. */
export async function assertRemoteCryptoV2(client: BackendClient): Promise<void> {
  const { data, error, status } = await client
    .rpc('orvale_sync_format')
    .abortSignal(AbortSignal.timeout(FORMAT_CHECK_TIMEOUT_MS))
  if (isUnreachable(status)) throw new BackendUnreachableError()
  // A token that ran out says nothing about the backend, and the caller can get another.
  if (error && status === 401) throw new Error(error.message)
  if (error || data !== 2) throw new Error('Orvale update is not available on this server yet')
}

const TIMED_OUT = 'Supabase request timed out'
const TOO_LARGE = 'The answer of the backend is too large'
/** PostgreSQL's own limit for a statement. */
const STATEMENT_TIMEOUT = '57014'

/** The backend, the line or this device could not cope with so many rows. Fewer may pass. */
export function isTooMuchAtOnce(error: unknown): boolean {
  const { message, code } = getSyncIssue(error)
  return code === STATEMENT_TIMEOUT || message.includes(TIMED_OUT) || message.includes(TOO_LARGE)
}

/** More than any page of rows or any image has. */
const LARGEST_ANSWER_BYTES = 64 * 1024 * 1024

/** An answer without an end would otherwise fill the memory long before its time is over. */
export function withLimitedBody(response: Response, largest = LARGEST_ANSWER_BYTES): Response {
  let size = 0
  const count = new TransformStream<Uint8Array, Uint8Array>({
    transform(piece, body) {
      size += piece.byteLength
      if (size > largest) throw new Error(TOO_LARGE)
      body.enqueue(piece)
    },
  })
  return response.body ? new Response(response.body.pipeThrough(count), response) : response
}

/** A fetch that gives up after the given time, or when the caller does, also while the body is read. */
export function createTimeoutFetch(timeoutMs: number): typeof fetch {
  return async (input, init) => {
    const callers = init?.signal ?? (input instanceof Request ? input.signal : null)
    const limit = combineSignals([callers], timeoutMs, `${TIMED_OUT} after ${timeoutMs}ms`)
    try {
      const answer = rejectHtmlResponse(await fetch(input, { ...init, signal: limit.signal }))
      return abortBodyWithSignal(withLimitedBody(answer), limit)
    } catch (error) {
      limit.end()
      throw error
    }
  }
}
