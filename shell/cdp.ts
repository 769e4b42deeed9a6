import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'

export type Params = Record<string, unknown>

interface PendingCommand {
  method: string
  resolve(result: unknown): void
  reject(error: Error): void
}

export class BrowserClosedError extends Error {
  constructor(method: string) {
    super(`${method}: the browser is gone`)
  }
}

/**
 * A connection to the browser over the Chrome DevTools Protocol (CDP). The messages are JSON texts, each followed by a
 * NUL byte.
 */
export class Cdp {
  readonly #out: Writable
  readonly #events = new EventEmitter().setMaxListeners(0)
  readonly #pendingCommands = new Map<number, PendingCommand>()
  #lastId = 0
  #incompleteMessage: Buffer[] = []
  #isClosed = false

  constructor(out: Writable, input: Readable) {
    this.#out = out
    input.on('data', (chunk: Buffer) => this.#read(chunk))
    for (const stream of [input, out]) {
      stream.on('close', () => this.#handleClose())
      stream.on('error', () => this.#handleClose())
    }
  }

  send<Result = unknown>(method: string, params: Params = {}, sessionId?: string): Promise<Result> {
    if (this.#isClosed) return Promise.reject(new BrowserClosedError(method))
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      this.#pendingCommands.set(id, { method, resolve: resolve as PendingCommand['resolve'], reject })
      this.#out.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  /**
   * Sends a command without waiting for its result, and ignores errors. Use it for commands that fail only if the page
   * or window has closed in the meantime.
   */
  post(method: string, params: Params = {}, sessionId?: string): void {
    this.send(method, params, sessionId).catch(() => {})
  }

  /** Listens to an event of one session, or of all sessions if `session` is missing. */
  on<Event>(method: string, listener: (event: Event, sessionId: string) => void, session?: string): void {
    this.#events.on(getEventName(method, session), listener)
  }

  removeSessionListeners(session: string): void {
    for (const name of this.#events.eventNames()) {
      const isOfSession = String(name).startsWith(`${session} `)
      if (isOfSession) this.#events.removeAllListeners(name)
    }
  }

  #read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      const text = Buffer.concat([...this.#incompleteMessage, chunk.subarray(start, end)])
      this.#incompleteMessage = []
      start = end + 1
      try {
        this.#dispatch(JSON.parse(text.toString('utf8')))
      } catch (error) {
        // Throw the error outside of this loop, or the remaining messages of the chunk would be lost. One of them may
        // be the result of another command.
        queueMicrotask(() => {
          throw error
        })
      }
    }
    if (start < chunk.length) this.#incompleteMessage.push(chunk.subarray(start))
  }

  #dispatch(message: CommandResult | ProtocolEvent): void {
    if ('method' in message) {
      const { method, params, sessionId = '' } = message
      this.#events.emit(getEventName(method, sessionId), params, sessionId)
      if (sessionId) this.#events.emit(getEventName(method), params, sessionId)
      return
    }
    const command = this.#pendingCommands.get(message.id)
    this.#pendingCommands.delete(message.id)
    if (message.error) command?.reject(new Error(`${command.method}: ${message.error.message}`))
    else command?.resolve(message.result)
  }

  #handleClose(): void {
    if (this.#isClosed) return
    this.#isClosed = true
    for (const { method, reject } of this.#pendingCommands.values()) reject(new BrowserClosedError(method))
    this.#pendingCommands.clear()
    this.#events.removeAllListeners()
  }
}

interface CommandResult {
  id: number
  result?: unknown
  error?: { message: string }
}

interface ProtocolEvent {
  method: string
  params: unknown
  sessionId?: string
}

const getEventName = (method: string, session = '') => `${session} ${method}`
