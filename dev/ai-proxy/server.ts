import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import { setTimeout as wait } from 'node:timers/promises'
import { PROTOCOL } from 'ehbp'
import { isFromThisUser, type LocalServer, listen, THIS_USER, USER_HEADER } from '../listen.ts'
import { answerByRules } from './answer.ts'
import { type Completion, completionBody, completionEvents, isCompletion, singleEvent } from './completions.ts'
import { type Disturbance, Disturbances } from './disturbances.ts'
import { createEncryptedChannel, type DecryptedRequest, type EncryptedChannel } from './encrypted-channel.ts'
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
  /** The requests since the start or the last reset, oldest first. This list stays empty unless `keepsLog` is set. */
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
const ENCAPSULATED_KEY_HEADER = PROTOCOL.ENCAPSULATED_KEY_HEADER.toLowerCase()

/** What all requests to a running service share. */
interface Service extends Required<Omit<AiProxyOptions, 'port'>> {
  channel: EncryptedChannel
  disturbances: Disturbances
  log: LoggedRequest[]
}

export async function startAiProxy(options: AiProxyOptions = {}): Promise<AiProxy> {
  const { port = 8787, readToken = () => ({}), print = () => {}, keepsLog = false, modelServer = null } = options
  const channel = await createEncryptedChannel()
  const service: Service = {
    readToken,
    print,
    keepsLog,
    modelServer,
    channel,
    disturbances: new Disturbances(),
    log: [],
  }
  const server = createServer((request, response) => {
    handleRequest(service, request, response).catch((error) => {
      if (!response.closed) print(`The local AI service failed: ${describeErrorLocation(error)}`)
      response.destroy()
    })
  })
  return {
    ...(await listen(server, port)),
    log: service.log,
    disturb: (disturbance) => service.disturbances.add(disturbance),
    reset: () => reset(service),
  }
}

function reset({ disturbances, log }: Service) {
  disturbances.clear()
  log.length = 0
}

async function handleRequest(service: Service, request: IncomingMessage, response: ServerResponse) {
  const { 'x-request-id': requestId } = request.headers
  const path = new URL(request.url ?? '/', 'http://127.0.0.1').pathname
  response.setHeader(USER_HEADER, THIS_USER)
  if (requestId) response.setHeader('x-request-id', requestId)

  if (!isFromThisUser(request)) return sendUnencryptedError(response, 403, 'wrong_host')
  if (path === PROTOCOL.KEYS_PATH) {
    response.writeHead(200, { 'content-type': PROTOCOL.KEYS_MEDIA_TYPE })
    return void response.end(service.channel.publicKey)
  }
  if (path.startsWith('/dev/')) return handleTestRequest(service, request, response, path)
  return handleEncryptedRequest(service, request, response, path)
}

async function handleEncryptedRequest(
  service: Service,
  request: IncomingMessage,
  response: ServerResponse,
  path: string,
) {
  const { authorization = '' } = request.headers
  const claims = service.readToken(authorization.replace(/^Bearer /, ''))
  if (typeof claims === 'string') return sendUnencryptedError(response, 401, `token_${claims}`)
  const encapsulatedKey = request.headers[ENCAPSULATED_KEY_HEADER]
  if (typeof encapsulatedKey !== 'string') return sendUnencryptedError(response, 400, 'body_not_sealed')
  const encryptedBody = await readBody(request)
  if (!encryptedBody) return sendUnencryptedError(response, 413, 'body_too_large')
  const decrypted = await service.channel.decrypt(encapsulatedKey, encryptedBody).catch(() => null)
  if (decrypted) return answerAiRequest(service, path, decrypted, response)
  // This response tells the client that the service was restarted, and that it has to fetch the new key.
  response.writeHead(422, { 'content-type': PROTOCOL.PROBLEM_JSON_MEDIA_TYPE })
  response.end(JSON.stringify({ type: PROTOCOL.KEY_CONFIG_PROBLEM_TYPE, title: 'The body was sealed for another key' }))
}

async function answerAiRequest(service: Service, path: string, decrypted: DecryptedRequest, response: ServerResponse) {
  if (response.destroyed) return // the client has closed the connection
  const clientLeft = new AbortController()
  response.on('close', () => {
    if (!response.writableFinished) clientLeft.abort()
  })
  const { signal } = clientLeft
  const send = (aiResponse: AiResponse, disturbance: Disturbance = {}) =>
    sendEncrypted(response, decrypted, aiResponse, disturbance, signal)

  try {
    const body = parseBody(decrypted.text)
    const kind = getRequestKind(path, body)
    if (service.keepsLog) logRequest(service.log, kind, body, signal)
    const disturbance = service.disturbances.takeFor(kind, decrypted.text)
    if (disturbance.delayMs) await wait(disturbance.delayMs, null, { signal })
    if (disturbance.isPlain) {
      return sendUnencryptedError(response, disturbance.status ?? 503, 'disturbed', disturbance)
    }
    await send(await createAiResponse(service, kind, body, disturbance, signal), disturbance)
  } catch (error) {
    if (signal.aborted) return
    const errorResponse = printErrorAndCreateResponse(error as Error, service.print)
    if (response.headersSent) response.destroy()
    else await send(errorResponse)
  }
}

/** Adds a request to the log. Marks it there when the client closes the connection too early. */
function logRequest(log: LoggedRequest[], kind: RequestKind, body: RequestBody, clientLeft: AbortSignal) {
  const logged: LoggedRequest = { kind, model: body.model, at: Date.now(), body, isGivenUp: false }
  log.push(logged)
  clientLeft.addEventListener('abort', () => {
    logged.isGivenUp = true
  })
}

async function createAiResponse(
  { modelServer, print }: Service,
  kind: RequestKind,
  body: RequestBody,
  disturbance: Disturbance,
  signal: AbortSignal,
): Promise<AiResponse> {
  if (disturbance.status || 'body' in disturbance) return simulateFailure(disturbance)
  const model = modelServer && findServerModel(modelServer, kind, body.model)
  if (model) return askModelServer(modelServer, { kind, body, model, signal, print })
  return createRuleBasedResponse(kind, body, disturbance)
}

/**
 * Prints an error, and returns the response for it. Neither the printed message nor the response contains text from the
 * journal.
 */
function printErrorAndCreateResponse(error: Error, print: Service['print']): AiResponse {
  const isUnknownRequest = error instanceof UnknownRequestError
  const message = isUnknownRequest ? error.message : 'The local AI service failed'
  print(isUnknownRequest ? `${message}.` : `${message}: ${describeErrorLocation(error)}`)
  return { status: isUnknownRequest ? 400 : 500, events: singleEvent({ error: { message } }) }
}

/** Lets a test in another process read the log, and start or stop simulated failures. */
async function handleTestRequest(service: Service, request: IncomingMessage, response: ServerResponse, path: string) {
  const sendJson = (json: unknown) => {
    response.writeHead(200, { 'content-type': 'application/json; charset=utf-8' })
    response.end(JSON.stringify(json))
  }
  const route = `${request.method} ${path}`
  if (route === 'GET /dev/requests' && service.keepsLog) return sendJson(service.log)
  if (route === 'DELETE /dev/disturbances') {
    reset(service)
    return sendJson({})
  }
  // Accept only JSON, so that a web page can't make the service fail. Before a page may send JSON to another origin,
  // the browser asks the service for permission, and the service never gives it.
  if (route === 'POST /dev/disturbances' && request.headers['content-type'] === 'application/json') {
    try {
      service.disturbances.add(JSON.parse(String(await readBody(request))))
      return sendJson({})
    } catch (error) {
      return sendUnencryptedError(response, 400, (error as Error).message)
    }
  }
  sendUnencryptedError(response, 404, 'unknown_route')
}

/** Returns the error or the body that a test has asked for. */
function simulateFailure({ status = 200, body }: Disturbance): AiResponse {
  const defaultBody = { error: { message: 'Disturbed', type: 'server_error' } }
  return {
    headers: status === 200 ? {} : { 'x-orvale-ai-error-source': 'upstream' },
    events: singleEvent(body === undefined ? defaultBody : body),
  }
}

function createRuleBasedResponse(kind: RequestKind, body: RequestBody, disturbance: Disturbance): AiResponse {
  const answer = answerByRules(kind, body)
  if (!isCompletion(answer)) return { events: singleEvent(answer) }
  const completion = replaceParts(answer, disturbance)
  const chatRequest = body as ChatBody
  if (!chatRequest.stream) return { events: singleEvent(completionBody(chatRequest, completion)) }
  return { type: 'text/event-stream', events: completionEvents(chatRequest, completion, !disturbance.withoutDone) }
}

/** Replaces the parts of a completion for which a test has set its own values. */
function replaceParts(completion: Completion, disturbance: Disturbance): Completion {
  const { reasoning, content = completion.content } = disturbance
  const { toolCalls = completion.toolCalls, finishReason = completion.finishReason } = disturbance
  const contentText = typeof content === 'string' ? content : JSON.stringify(content)
  return { reasoning, content: contentText, toolCalls, finishReason }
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
