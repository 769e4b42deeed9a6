import type { ChatToolCall } from '#services/ai/chat-types.ts'
import type { Kind } from './kinds.ts'

/** What a test, or a curious developer, can make the service do instead of answering as it should. */
export interface Disturbance {
  /** Without it, every kind. */
  kind?: Kind
  /** Only requests whose opened body holds this text. */
  holding?: string
  /** How many answers are disturbed; without it, all of them. */
  times?: number

  /** Another HTTP status. Errors come sealed, as from the model behind the service. */
  status?: number
  headers?: Record<string, string>
  /** The whole body, in place of the answer. */
  body?: unknown
  /** The service's own answer instead, in plain text. */
  isPlain?: boolean

  /** What a chat completion says. Text that is no text goes out as JSON. */
  content?: unknown
  /** What a reply that streams thinks before it. */
  reasoning?: string
  toolCalls?: ChatToolCall[]
  finishReason?: string
  /** A stream that ends without its last event. */
  withoutDone?: boolean

  /** Waits before anything is sent. */
  delayMs?: number
  /** Sends the answer in pieces of so many bytes, wherever they end; even inside a letter. */
  pieceBytes?: number
  /** Waits before each piece. */
  pieceMs?: number
  /** Cuts the connection after so many pieces. At 0 nothing comes at all. */
  cutAfter?: number
  /** Falls silent after so many pieces, with the connection open. At 0 not even the headers come. */
  silentAfter?: number
}

const FIELDS: Record<keyof Disturbance, string> = {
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
  #waiting: { disturbance: Disturbance; left: number }[] = []

  add(disturbance: Disturbance) {
    for (const [name, value] of Object.entries(disturbance)) {
      // A misspelt one must not pass for a service that behaves well.
      const type = FIELDS[name as keyof Disturbance]
      const isKnown = type === 'any' || (type !== undefined && (value === undefined || type === typeof value))
      if (!isKnown) throw new TypeError(`There is no disturbance ${name} = ${JSON.stringify(value)}`)
    }
    this.#waiting.push({ disturbance, left: disturbance.times ?? Number.POSITIVE_INFINITY })
  }

  clear() {
    this.#waiting = []
  }

  /** The oldest that fits this request, used up by one. */
  take(kind: Kind, body: string): Disturbance {
    const found = this.#waiting.find(
      ({ disturbance, left }) =>
        left > 0 && (disturbance.kind ?? kind) === kind && body.includes(disturbance.holding ?? ''),
    )
    if (!found) return {}
    found.left--
    return found.disturbance
  }
}
