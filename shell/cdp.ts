import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'

export type Params = Record<string, unknown>

interface Call {
  method: string
  resolve(result: unknown): void
  reject(error: Error): void
}

export class BrowserGone extends Error {
  constructor(method: string) {
    super(`${method}: the browser is gone`)
  }
}

/** The browser's DevTools protocol over its pipe: JSON messages, each ended by a NUL byte. */
export class Cdp {
  readonly #out: Writable
  readonly #events = new EventEmitter().setMaxListeners(0)
  readonly #calls = new Map<number, Call>()
  #lastId = 0
  #begun: Buffer[] = []
  #gone = false

  constructor(out: Writable, input: Readable) {
    this.#out = out
    input.on('data', (chunk: Buffer) => this.#read(chunk))
    for (const stream of [input, out]) {
      stream.on('close', () => this.#end())
      stream.on('error', () => this.#end())
    }
  }

  send<Result = unknown>(method: string, params: Params = {}, sessionId?: string): Promise<Result> {
    if (this.#gone) return Promise.reject(new BrowserGone(method))
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      this.#calls.set(id, { method, resolve: resolve as Call['resolve'], reject })
      this.#out.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  /** For calls that fail only when the page or window has gone meanwhile. */
  post(method: string, params: Params = {}, sessionId?: string): void {
    this.send(method, params, sessionId).catch(() => {})
  }

  /** Hears an event of one session, or of every one. */
  on<Event>(method: string, listener: (event: Event, sessionId: string) => void, session?: string): void {
    this.#events.on(eventName(method, session), listener)
  }

  /** Forgets the listeners of a session that has ended. */
  forget(session: string): void {
    for (const name of this.#events.eventNames())
      if (String(name).startsWith(`${session} `)) this.#events.removeAllListeners(name)
  }

  #read(chunk: Buffer): void {
    let from = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
      const text = Buffer.concat([...this.#begun, chunk.subarray(from, end)])
      this.#begun = []
      from = end + 1
      try {
        this.#take(JSON.parse(text.toString('utf8')))
      } catch (error) {
        // Thrown where it takes none of the following messages along: another call may wait for its answer among them.
        queueMicrotask(() => {
          throw error
        })
      }
    }
    if (from < chunk.length) this.#begun.push(chunk.subarray(from))
  }

  #take(message: Reply | Notice): void {
    if ('method' in message) {
      const { method, params, sessionId = '' } = message
      this.#events.emit(eventName(method, sessionId), params, sessionId)
      if (sessionId) this.#events.emit(eventName(method), params, sessionId)
      return
    }
    const call = this.#calls.get(message.id)
    this.#calls.delete(message.id)
    if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`))
    else call?.resolve(message.result)
  }

  #end(): void {
    if (this.#gone) return
    this.#gone = true
    for (const { method, reject } of this.#calls.values()) reject(new BrowserGone(method))
    this.#calls.clear()
    this.#events.removeAllListeners()
  }
}

interface Reply {
  id: number
  result?: unknown
  error?: { message: string }
}

interface Notice {
  method: string
  params: unknown
  sessionId?: string
}

const eventName = (method: string, session = '') => `${session} ${method}`
