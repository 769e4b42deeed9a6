import type { ServerResponse } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { PROTOCOL } from 'ehbp'
import type { StreamEvent } from './completions.ts'
import type { Disturbance } from './disturbances.ts'
import type { OpenedRequest } from './sealed-channel.ts'

export interface SealedAnswer {
  status?: number
  headers?: Record<string, string>
  type?: string
  events: Iterable<StreamEvent> | AsyncIterable<StreamEvent>
}

/** Seals an answer piece by piece, with whatever a test wants to go wrong on the way. Ends early when the client leaves. */
export async function sendSealed(
  response: ServerResponse,
  request: OpenedRequest,
  { status = 200, headers = {}, type = 'application/json; charset=utf-8', events }: SealedAnswer,
  disturbance: Disturbance,
  left: AbortSignal,
) {
  const { pieceBytes, pieceMs = 0, cutAfter, silentAfter } = disturbance
  const writeHead = () =>
    response.writeHead(disturbance.status ?? status, {
      'content-type': type,
      [PROTOCOL.RESPONSE_NONCE_HEADER]: request.responseNonce,
      ...headers,
      ...disturbance.headers,
    })

  let sent = 0
  for await (const { text, waitMs } of events) {
    for (const piece of cut(Buffer.from(text), pieceBytes)) {
      if (sent === cutAfter) return void response.destroy()
      if (sent === silentAfter) return
      if (waitMs + pieceMs > 0) await wait(waitMs + pieceMs, null, { signal: left })
      if (!response.headersSent) writeHead()
      if (!response.write(await request.seal(piece))) await drained(response, left)
      sent++
    }
  }
  if (sent === cutAfter) return void response.destroy()
  if (sent === silentAfter) return
  if (!response.headersSent) writeHead()
  response.end()
}

function* cut(bytes: Buffer, size = bytes.length) {
  for (let at = 0; at < bytes.length; at += size) yield bytes.subarray(at, at + size)
}

const drained = (response: ServerResponse, left: AbortSignal) =>
  new Promise<void>((resolve, reject) => {
    response.once('drain', resolve)
    left.addEventListener('abort', () => reject(left.reason), { once: true })
  })

/** The service's own word, in plain text: the client tells it from the model's by the missing nonce. */
export function refuse(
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
