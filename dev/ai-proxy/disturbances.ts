import type { ChatToolCall } from '#services/ai/chat-types.ts'
import type { RequestKind } from './requests.ts'

/** A failure that the service simulates because a test has asked for it, or an answer that the test has written. */
export interface Disturbance {
  /** The failure is simulated only for requests of this kind. */
  kind?: RequestKind
  /** The failure is simulated only for requests whose decrypted body contains this text. */
  holding?: string
  /** Number of requests for which the failure is simulated. If it is missing, all requests fail. */
  times?: number

  /** HTTP status of the response. An error is encrypted, as if the model had caused it, unless `isPlain` is set. */
  status?: number
  headers?: Record<string, string>
  /** Sent as the whole response body. */
  body?: unknown
  /** Sends the error without encryption, as if it came from the service itself and not from the model. */
  isPlain?: boolean

  /** Text of the chat completion. A value that isn't a string is sent as JSON. */
  content?: unknown
  /** The model's thoughts, which a streamed reply sends before its text. */
  reasoning?: string
  toolCalls?: ChatToolCall[]
  finishReason?: string
  /** Leaves out "[DONE]", the last event of a stream. */
  withoutDone?: boolean

  /** Milliseconds to wait before anything is sent. */
  delayMs?: number
  /** Sends the response in pieces of this many bytes. A piece may end in the middle of a character. */
  pieceBytes?: number
  /** Milliseconds to wait before each piece. */
  pieceMs?: number
  /** Closes the connection after this many pieces. With 0, the client gets no response at all. */
  cutAfter?: number
  /** Stops sending after this many pieces, but keeps the connection open. With 0, not even the headers are sent. */
  silentAfter?: number
}

const FIELD_TYPES: Record<keyof Disturbance, string> = {
  kind: 'string',
  holding: 'string',
  times: 'number',
  status: 'number',
  headers: 'object',
  body: 'any',
  isPlain: 'boolean',
  content: 'any',
  reasoning: 'string',
  toolCalls: 'object',
  finishReason: 'string',
  withoutDone: 'boolean',
  delayMs: 'number',
  pieceBytes: 'number',
  pieceMs: 'number',
  cutAfter: 'number',
  silentAfter: 'number',
}

export class Disturbances {
  #active: { disturbance: Disturbance; remaining: number }[] = []

  /** Throws if a field is unknown. With a misspelt field nothing would fail, and a test could pass by mistake. */
  add(disturbance: Disturbance) {
    for (const [name, value] of Object.entries(disturbance)) {
      const type = FIELD_TYPES[name as keyof Disturbance]
      const isKnown = type === 'any' || (type !== undefined && (value === undefined || type === typeof value))
      if (!isKnown) throw new TypeError(`There is no disturbance ${name} = ${JSON.stringify(value)}`)
    }
    this.#active.push({ disturbance, remaining: disturbance.times ?? Number.POSITIVE_INFINITY })
  }

  clear() {
    this.#active = []
  }

  /**
   * Returns the oldest failure that applies to a request, and counts it as used. Returns an empty object if none
   * applies.
   */
  takeFor(kind: RequestKind, body: string): Disturbance {
    const match = this.#active.find(({ disturbance, remaining }) => {
      const isForKind = disturbance.kind === undefined || disturbance.kind === kind
      return remaining > 0 && isForKind && body.includes(disturbance.holding ?? '')
    })
    if (!match) return {}
    match.remaining--
    return match.disturbance
  }
}
