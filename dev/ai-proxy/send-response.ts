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
  const { pieceBytes, pieceMs = 0, cutAfter, silentAfter } = disturbance
  const writeHead = () =>
    response.writeHead(disturbance.status ?? status, {
      'content-type': type,
      [PROTOCOL.RESPONSE_NONCE_HEADER]: request.responseNonce,
      ...headers,
      ...disturbance.headers,
    })

  let sentPieces = 0
  for await (const { text, waitMs } of events) {
    for (const piece of splitBytes(Buffer.from(text), pieceBytes)) {
      if (sentPieces === cutAfter) return void response.destroy()
      if (sentPieces === silentAfter) return
      if (waitMs + pieceMs > 0) await wait(waitMs + pieceMs, null, { signal: clientLeft })
      if (!response.headersSent) writeHead()
      if (!response.write(await request.encrypt(piece))) await waitForDrain(response, clientLeft)
      sentPieces++
    }
  }
  if (sentPieces === cutAfter) return void response.destroy()
  if (sentPieces === silentAfter) return
  if (!response.headersSent) writeHead()
  response.end()
}

function* splitBytes(bytes: Buffer, size = bytes.length) {
  for (let start = 0; start < bytes.length; start += size) yield bytes.subarray(start, start + size)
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
  { headers = {}, body = { error: `The local AI service refused: ${errorCode}`, errorCode } }: Disturbance = {},
) {
  response.writeHead(status, {
    'content-type': 'application/json; charset=utf-8',
    'x-orvale-ai-error-source': 'proxy',
    ...headers,
  })
  response.end(typeof body === 'string' ? body : JSON.stringify(body))
}
