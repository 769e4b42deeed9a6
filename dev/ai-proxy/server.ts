import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { PROTOCOL } from 'ehbp'
import { isFromHere, type Listening, listen, THIS_USER, USER_HEADER } from '../listen.ts'
import { answerByRules } from './answer.ts'
import { completionBody, completionEvents, isCompletion, type StreamEvent } from './completions.ts'
import { type Disturbance, Disturbances } from './disturbances.ts'
import { type Body, type ChatBody, type Kind, kindOf, UnknownKind } from './kinds.ts'
import { askInTurn, type ModelServer, modelFor } from './model-server.ts'
import { type OpenedRequest, openSealedChannel } from './sealed-channel.ts'
import { refuse, type SealedAnswer, sendSealed } from './sending.ts'

/**
 * Stands in for the confidential AI service on this machine: it opens sealed requests, answers them by rules, and seals the
 * answers. Tests make it fail in every way that the real one can, and read what was asked.
 */

export interface AiProxyOptions {
  /** 0 takes any free one. */
  port?: number
  /** What the local backend makes of an access token. Without it, every token is good. */
  readToken?: (token: string) => object | 'expired' | 'invalid'
  /** Takes the notes that a person should see. Nothing from the journal is among them. */
  print?: (text: string) => void
  /** Keeps what was asked, which is the journal in plain text. Over HTTP it is handed out too. */
  keepsLog?: boolean
  /** Reads and talks in place of the rules, as far as it has a model for it. */
  modelServer?: ModelServer | null
}

export interface AiProxy extends Listening {
  /** Oldest first. */
  log: readonly LoggedRequest[]
  disturb(disturbance: Disturbance): void
  /** Ends all disturbances and empties the log. */
  reset(): void
}

export interface LoggedRequest {
  kind: Kind
  model: string
  at: number
  body: Body
  /** The client left before it had the whole answer. */
  isGivenUp: boolean
}

const LARGEST_BODY = 64 * 1024 * 1024

export async function startAiProxy(options: AiProxyOptions = {}): Promise<AiProxy> {
  const { port = 8787, readToken = () => ({}), print = () => {}, keepsLog = false, modelServer } = options
  const channel = await openSealedChannel()
  const disturbances = new Disturbances()
  const log: LoggedRequest[] = []
  const reset = () => {
    disturbances.clear()
    log.length = 0
  }

  const server = createServer((request, response) => {
    respond(request, response).catch((error) => {
      if (!response.closed) print(`The local AI service failed: ${placeOf(error)}`)
      response.destroy()
    })
  })

  async function respond(request: IncomingMessage, response: ServerResponse) {
    const { authorization = '', 'x-request-id': requestId } = request.headers
    const path = new URL(request.url ?? '/', 'http://127.0.0.1').pathname
    response.setHeader(USER_HEADER, THIS_USER)
    if (requestId) response.setHeader('x-request-id', requestId)

    if (!isFromHere(request)) return refuse(response, 403, 'wrong_host')
    if (path === PROTOCOL.KEYS_PATH) {
      response.writeHead(200, { 'content-type': PROTOCOL.KEYS_MEDIA_TYPE })
      return void response.end(channel.publicKey)
    }
    if (path.startsWith('/dev/')) return answerDeveloper(request, response, path)

    const claims = readToken(authorization.replace(/^Bearer /, ''))
    if (typeof claims === 'string') return refuse(response, 401, `token_${claims}`)
    const encapsulatedKey = request.headers[PROTOCOL.ENCAPSULATED_KEY_HEADER.toLowerCase()]
    if (typeof encapsulatedKey !== 'string') return refuse(response, 400, 'body_not_sealed')
    const sealed = await readBody(request)
    if (!sealed) return refuse(response, 413, 'body_too_large')
    const opened = await channel.open(encapsulatedKey, sealed).catch(() => null)
    if (opened) return answer(path, opened, response)
    // So a client learns that the service was started again, and fetches the new key.
    response.writeHead(422, { 'content-type': PROTOCOL.PROBLEM_JSON_MEDIA_TYPE })
    response.end(
      JSON.stringify({ type: PROTOCOL.KEY_CONFIG_PROBLEM_TYPE, title: 'The body was sealed for another key' }),
    )
  }

  async function answer(path: string, opened: OpenedRequest, response: ServerResponse) {
    if (response.destroyed) return // given up while it was opened
    const left = new AbortController()
    let logged: LoggedRequest | undefined
    response.on('close', () => {
      if (response.writableFinished) return
      if (logged) logged.isGivenUp = true
      left.abort()
    })
    const send = (sealed: SealedAnswer, disturbance: Disturbance = {}) =>
      sendSealed(response, opened, sealed, disturbance, left.signal)

    try {
      const body = parseBody(opened.text)
      const kind = kindOf(path, body)
      if (keepsLog) {
        logged = { kind, model: body.model, at: Date.now(), body, isGivenUp: false }
        log.push(logged)
      }
      const disturbance = disturbances.take(kind, opened.text)
      if (disturbance.delayMs) await wait(disturbance.delayMs, null, { signal: left.signal })
      if (disturbance.isPlain) return refuse(response, disturbance.status ?? 503, 'disturbed', disturbance)
      if (disturbance.status || 'body' in disturbance) return await send(failure(disturbance), disturbance)
      const model = modelServer && modelFor(modelServer, kind, body.model)
      const said = model
        ? await askInTurn(modelServer, { kind, body, model, signal: left.signal, print })
        : rulesSay(kind, body, disturbance)
      await send(said, disturbance)
    } catch (error) {
      if (left.signal.aborted) return
      const isUnknown = error instanceof UnknownKind
      const message = isUnknown ? error.message : 'The local AI service failed'
      print(isUnknown ? `${message}.` : `${message}: ${placeOf(error as Error)}`)
      if (response.headersSent) response.destroy()
      else await send({ status: isUnknown ? 400 : 500, events: whole({ error: { message } }) })
    }
  }

  /** For tests in another process. */
  async function answerDeveloper(request: IncomingMessage, response: ServerResponse, path: string) {
    const sendJson = (json: unknown) => {
      response.writeHead(200, { 'content-type': 'application/json; charset=utf-8' })
      response.end(JSON.stringify(json))
    }
    const route = `${request.method} ${path}`
    if (route === 'GET /dev/requests' && keepsLog) return sendJson(log)
    if (route === 'DELETE /dev/disturbances') {
      reset()
      return sendJson({})
    }
    // A page of another origin may not send this type unasked, and nobody answers when it asks.
    if (route === 'POST /dev/disturbances' && request.headers['content-type'] === 'application/json') {
      try {
        disturbances.add(JSON.parse(String(await readBody(request))))
        return sendJson({})
      } catch (error) {
        return refuse(response, 400, (error as Error).message)
      }
    }
    refuse(response, 404, 'unknown_route')
  }

  return {
    ...(await listen(server, port)),
    log,
    disturb: (disturbance) => disturbances.add(disturbance),
    reset,
  }
}

const whole = (json: unknown): StreamEvent[] => [
  { text: typeof json === 'string' ? json : JSON.stringify(json), waitMs: 0 },
]

const failure = ({
  status = 200,
  body = { error: { message: 'Disturbed', type: 'server_error' } },
}: Disturbance): SealedAnswer => ({
  headers: status === 200 ? {} : { 'x-orvale-ai-error-source': 'upstream' },
  events: whole(body),
})

function rulesSay(kind: Kind, body: Body, disturbance: Disturbance): SealedAnswer {
  const said = answerByRules(kind, body)
  if (!isCompletion(said)) return { events: whole(said) }
  const { content = said.content, toolCalls = said.toolCalls, finishReason = said.finishReason } = disturbance
  const completion = {
    reasoning: disturbance.reasoning,
    content: typeof content === 'string' ? content : JSON.stringify(content),
    toolCalls,
    finishReason,
  }
  const chat = body as ChatBody
  if (!chat.stream) return { events: whole(completionBody(chat, completion)) }
  return { type: 'text/event-stream', events: completionEvents(chat, completion, !disturbance.withoutDone) }
}

function parseBody(text: string): Body {
  try {
    const body = JSON.parse(text)
    if (typeof body?.model === 'string') return body
  } catch {
    // Refused below. The parser's message would quote the text.
  }
  throw new UnknownKind('a body that is no request')
}

async function readBody(request: IncomingMessage): Promise<Buffer | null> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > LARGEST_BODY) return null
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** Where an error arose, without its message, which may quote the journal. */
const placeOf = ({ name, stack = '' }: Error) => [name, ...(stack.match(/^ {4}at .*$/gm) ?? []).slice(0, 4)].join('\n')
