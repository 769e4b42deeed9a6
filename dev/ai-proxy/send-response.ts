import type { ServerResponse } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { PROTOCOL } from 'ehbp'
import type { StreamEvent } from './completions.ts'
import type { Disturbance } from './disturbances.ts'
import type { DecryptedRequest } from './encrypted-channel.ts'

export interface AiResponse {
  status?: number
  headers?: Record<string, string>
  type?: string
  events: Iterable<StreamEvent> | AsyncIterable<StreamEvent>
}

/**
 * Sends a response in encrypted pieces, and simulates the failures that a test has asked for. Fails if the client
 * closes the connection.
 */
export async function sendEncrypted(
  response: ServerResponse,
  request: DecryptedRequest,
  { status = 200, headers = {}, type = 'application/json; charset=utf-8', events }: AiResponse,
  disturbance: Disturbance,
  clientLeft: AbortSignal,
) {
  const { cutAfter = Number.POSITIVE_INFINITY, silentAfter = Number.POSITIVE_INFINITY } = disturbance
  const maxPieces = Math.min(cutAfter, silentAfter)
  /** Closes the connection, or leaves it open without sending anything more. */
  const stopEarly = () => {
    if (maxPieces === cutAfter) response.destroy()
  }
  const writeHead = () =>
    response.writeHead(disturbance.status ?? status, {
      'content-type': type,
      [PROTOCOL.RESPONSE_NONCE_HEADER]: request.responseNonce,
      ...headers,
      ...disturbance.headers,
    })

  let sentPieces = 0
  for await (const { bytes, waitMs } of splitIntoPieces(events, disturbance)) {
    if (sentPieces === maxPieces) return stopEarly()
    if (waitMs > 0) await wait(waitMs, null, { signal: clientLeft })
    if (!response.headersSent) writeHead()
    if (!response.write(await request.encrypt(bytes))) await waitForDrain(response, clientLeft)
    sentPieces++
  }
  if (sentPieces === maxPieces) return stopEarly()
  if (!response.headersSent) writeHead()
  response.end()
}

/**
 * Yields each event as one piece, or as several if a test wants smaller pieces. `waitMs` is the time before a piece.
 */
async function* splitIntoPieces(events: AiResponse['events'], { pieceBytes, pieceMs = 0 }: Disturbance) {
  for await (const { text, waitMs } of events) {
    const bytes = Buffer.from(text)
    const size = pieceBytes ?? bytes.length
    for (let start = 0; start < bytes.length; start += size) {
      yield { bytes: bytes.subarray(start, start + size), waitMs: waitMs + pieceMs }
    }
  }
}

const waitForDrain = (response: ServerResponse, clientLeft: AbortSignal) =>
  new Promise<void>((resolve, reject) => {
    response.once('drain', resolve)
    clientLeft.addEventListener('abort', () => reject(clientLeft.reason), { once: true })
  })

/**
 * Sends an error of the service itself, without encryption. The client can tell it from an error of the model, because
 * the header with the nonce is missing.
 */
export function sendUnencryptedError(
  response: ServerResponse,
  status: number,
  errorCode: string,
  { headers, body }: Disturbance = {},
) {
  const defaultBody = { error: `The local AI service refused: ${errorCode}`, errorCode }
  const sentBody = body === undefined ? defaultBody : body
  response.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'x-orvale-ai-error-source': 'proxy',
    ...headers,
  })
  response.end(typeof sentBody === 'string' ? sentBody : JSON.stringify(sentBody))
}
