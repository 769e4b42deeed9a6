import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { PROTOCOL } from 'ehbp'
import { isFromThisUser, type LocalServer, listen, THIS_USER, USER_HEADER } from '../listen.ts'
import { answerByRules } from './answer.ts'
import { completionBody, completionEvents, isCompletion, singleEvent } from './completions.ts'
import { type Disturbance, Disturbances } from './disturbances.ts'
import { createEncryptedChannel, type DecryptedRequest } from './encrypted-channel.ts'
import { askModelServer, findServerModel, type ModelServer } from './model-server.ts'
import { type ChatBody, getRequestKind, type RequestBody, type RequestKind, UnknownRequestError } from './requests.ts'
import { type AiResponse, sendEncrypted, sendUnencryptedError } from './send-response.ts'

/**
 * The local AI service, which replaces the hosted one on this machine. It decrypts requests, answers them with simple
 * rules or with a model server, and encrypts the responses. Tests can read the requests, and can make the service fail
 * in every way in which the hosted one can.
 */

export interface AiProxyOptions {
  /** 0 chooses any free port. */
  port?: number
  /**
   * Checks an access token. Returns its claims, or the reason why it is refused. If this function is missing, every
   * token is accepted.
   */
  readToken?: (token: string) => object | 'expired' | 'invalid'
  /** Prints messages for the developer. They never contain text from the journal. */
  print?: (text: string) => void
  /** Keeps all requests in `log`, with the journal's text in them. They can then be read over HTTP, too. */
  keepsLog?: boolean
  /** Answers all requests for which it has a model. The others are answered by simple rules. */
  modelServer?: ModelServer | null
}

export interface AiProxy extends LocalServer {
  /** The requests since the start or the last reset, oldest first. It stays empty without `keepsLog`. */
  log: readonly LoggedRequest[]
  disturb(disturbance: Disturbance): void
  /** Stops all simulated failures, and empties the log. */
  reset(): void
}

export interface LoggedRequest {
  kind: RequestKind
  model: string
  at: number
  body: RequestBody
  /** Whether the client closed the connection before it had the whole response. */
  isGivenUp: boolean
}

const MAX_BODY_BYTES = 64 * 1024 * 1024

export async function startAiProxy(options: AiProxyOptions = {}): Promise<AiProxy> {
  const { port = 8787, readToken = () => ({}), print = () => {}, keepsLog = false, modelServer } = options
  const channel = await createEncryptedChannel()
  const disturbances = new Disturbances()
  const log: LoggedRequest[] = []
  const reset = () => {
    disturbances.clear()
    log.length = 0
  }

  const server = createServer((request, response) => {
    handleRequest(request, response).catch((error) => {
      if (!response.closed) print(`The local AI service failed: ${describeErrorLocation(error)}`)
      response.destroy()
    })
  })

  async function handleRequest(request: IncomingMessage, response: ServerResponse) {
    const { authorization = '', 'x-request-id': requestId } = request.headers
    const path = new URL(request.url ?? '/', 'http://127.0.0.1').pathname
    response.setHeader(USER_HEADER, THIS_USER)
    if (requestId) response.setHeader('x-request-id', requestId)

    if (!isFromThisUser(request)) return sendUnencryptedError(response, 403, 'wrong_host')
    if (path === PROTOCOL.KEYS_PATH) {
      response.writeHead(200, { 'content-type': PROTOCOL.KEYS_MEDIA_TYPE })
      return void response.end(channel.publicKey)
    }
    if (path.startsWith('/dev/')) return handleTestRequest(request, response, path)

    const claims = readToken(authorization.replace(/^Bearer /, ''))
    if (typeof claims === 'string') return sendUnencryptedError(response, 401, `token_${claims}`)
    const encapsulatedKey = request.headers[PROTOCOL.ENCAPSULATED_KEY_HEADER.toLowerCase()]
    if (typeof encapsulatedKey !== 'string') return sendUnencryptedError(response, 400, 'body_not_sealed')
    const encryptedBody = await readBody(request)
    if (!encryptedBody) return sendUnencryptedError(response, 413, 'body_too_large')
    const decrypted = await channel.decrypt(encapsulatedKey, encryptedBody).catch(() => null)
    if (decrypted) return answerAiRequest(path, decrypted, response)
    // This response tells the client that the service was restarted, and that it has to fetch the new key.
    response.writeHead(422, { 'content-type': PROTOCOL.PROBLEM_JSON_MEDIA_TYPE })
    response.end(
      JSON.stringify({ type: PROTOCOL.KEY_CONFIG_PROBLEM_TYPE, title: 'The body was sealed for another key' }),
    )
  }

  async function answerAiRequest(path: string, decrypted: DecryptedRequest, response: ServerResponse) {
    if (response.destroyed) return // the client has closed the connection
    const clientLeft = new AbortController()
    let logged: LoggedRequest | undefined
    response.on('close', () => {
      if (response.writableFinished) return
      if (logged) logged.isGivenUp = true
      clientLeft.abort()
    })
    const send = (aiResponse: AiResponse, disturbance: Disturbance = {}) =>
      sendEncrypted(response, decrypted, aiResponse, disturbance, clientLeft.signal)

    try {
      const body = parseBody(decrypted.text)
      const kind = getRequestKind(path, body)
      if (keepsLog) {
        logged = { kind, model: body.model, at: Date.now(), body, isGivenUp: false }
        log.push(logged)
      }
      const disturbance = disturbances.takeFor(kind, decrypted.text)
      if (disturbance.delayMs) await wait(disturbance.delayMs, null, { signal: clientLeft.signal })
      if (disturbance.isPlain)
        return sendUnencryptedError(response, disturbance.status ?? 503, 'disturbed', disturbance)
      if (disturbance.status || 'body' in disturbance) return await send(simulateFailure(disturbance), disturbance)
      const model = modelServer && findServerModel(modelServer, kind, body.model)
      const aiResponse = model
        ? await askModelServer(modelServer, { kind, body, model, signal: clientLeft.signal, print })
        : createRuleBasedResponse(kind, body, disturbance)
      await send(aiResponse, disturbance)
    } catch (error) {
      if (clientLeft.signal.aborted) return
      const isUnknown = error instanceof UnknownRequestError
      const message = isUnknown ? error.message : 'The local AI service failed'
      print(isUnknown ? `${message}.` : `${message}: ${describeErrorLocation(error as Error)}`)
      if (response.headersSent) response.destroy()
      else await send({ status: isUnknown ? 400 : 500, events: singleEvent({ error: { message } }) })
    }
  }

  /** Lets a test in another process read the log, and start or stop simulated failures. */
  async function handleTestRequest(request: IncomingMessage, response: ServerResponse, path: string) {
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
    // Accept only JSON, so that a web page can't make the service fail. Before a page may send JSON to another origin,
    // the browser asks the service for permission, and the service never gives it.
    if (route === 'POST /dev/disturbances' && request.headers['content-type'] === 'application/json') {
      try {
        disturbances.add(JSON.parse(String(await readBody(request))))
        return sendJson({})
      } catch (error) {
        return sendUnencryptedError(response, 400, (error as Error).message)
      }
    }
    sendUnencryptedError(response, 404, 'unknown_route')
  }

  return {
    ...(await listen(server, port)),
    log,
    disturb: (disturbance) => disturbances.add(disturbance),
    reset,
  }
}

/** Returns the error or the body that a test has asked for. */
function simulateFailure({ status = 200, body }: Disturbance): AiResponse {
  const defaultBody = { error: { message: 'Disturbed', type: 'server_error' } }
  return {
    headers: status === 200 ? {} : { 'x-orvale-ai-error-source': 'upstream' },
    events: singleEvent(body === undefined ? defaultBody : body),
  }
}

/** Answers a request without a model. A test may have replaced parts of the answer. */
function createRuleBasedResponse(kind: RequestKind, body: RequestBody, disturbance: Disturbance): AiResponse {
  const answer = answerByRules(kind, body)
  if (!isCompletion(answer)) return { events: singleEvent(answer) }
  const { reasoning, content = answer.content } = disturbance
  const { toolCalls = answer.toolCalls, finishReason = answer.finishReason } = disturbance
  const contentText = typeof content === 'string' ? content : JSON.stringify(content)
  const completion = { reasoning, content: contentText, toolCalls, finishReason }
  const chatRequest = body as ChatBody
  if (!chatRequest.stream) return { events: singleEvent(completionBody(chatRequest, completion)) }
  return { type: 'text/event-stream', events: completionEvents(chatRequest, completion, !disturbance.withoutDone) }
}

function parseBody(text: string): RequestBody {
  try {
    const body = JSON.parse(text)
    if (typeof body?.model === 'string') return body
  } catch {
    // Ignore the parser's error, because its message quotes the request, which may contain text from the journal.
    // Another error is thrown below.
  }
  throw new UnknownRequestError('a body that is no request')
}

async function readBody(request: IncomingMessage): Promise<Buffer | null> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > MAX_BODY_BYTES) return null
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/**
 * Returns an error's name and the first lines of its stack trace. The message is left out, because it may quote the
 * journal.
 */
function describeErrorLocation({ name, stack = '' }: Error): string {
  const stackLines = stack.match(/^ {4}at .*$/gm) ?? []
  return [name, ...stackLines.slice(0, 4)].join('\n')
}
