/** The errors of requests to the AI service. Callers tell them apart by class, and never by message. */

export class AiRateLimitError extends Error {
  override readonly name = 'AiRateLimitError'
  /** Milliseconds to wait before the next request, if the service has sent a "Retry-After" header. */
  readonly retryAfterMs?: number

  constructor(options: { retryAfterMs?: number; cause?: unknown } = {}) {
    super('AI is temporarily rate limited', { cause: options.cause })
    this.retryAfterMs = options.retryAfterMs
  }
}

/**
 * An error response from the model's server. It was encrypted, unlike the errors of the proxy in front of that server.
 */
export class AiProviderResponseError extends Error {
  override readonly name = 'AiProviderResponseError'
  readonly provider: string
  readonly status: number
  readonly requestId: string
  readonly body: string
  readonly errorCode?: string

  constructor(response: { provider: string; status: number; requestId: string; body: string; errorCode?: string }) {
    const { provider, status, requestId, errorCode } = response
    const code = errorCode ? ` errorCode=${errorCode}` : ''
    super(`${provider} AI request failed: status=${status} requestId=${requestId}${code}`)
    this.provider = provider
    this.status = status
    this.requestId = requestId
    this.body = response.body
    this.errorCode = errorCode
  }
}

/**
 * An error response from the proxy in front of the model's server, for example because the access token has expired. It
 * isn't encrypted, unlike the responses of the model's server.
 */
export class TinfoilProxyPlaintextError extends Error {
  override readonly name = 'TinfoilProxyPlaintextError'
  readonly status: number
  readonly statusText: string
  readonly body: string
  readonly requestId?: string
  readonly errorCode?: string
  readonly responseError?: string

  constructor(response: {
    status: number
    statusText: string
    body: string
    requestId?: string
    errorCode?: string
    responseError?: string
  }) {
    const { status, requestId = 'unknown', errorCode = 'unknown' } = response
    super(`Confidential AI proxy plaintext error: status=${status} requestId=${requestId} errorCode=${errorCode}`)
    this.status = status
    this.statusText = response.statusText
    this.body = response.body
    this.requestId = response.requestId
    this.errorCode = response.errorCode
    this.responseError = response.responseError
  }
}

/** Nobody is signed in, so the request wasn't sent. */
export class AiSessionMissingError extends Error {
  override readonly name = 'AiSessionMissingError'
  constructor() {
    super('There is no session for the AI service')
  }
}

/** The AI service has failed twice at the same text, but seems to work for other texts. */
export class AiTextFailedError extends Error {
  override readonly name = 'AiTextFailedError'
  constructor(cause: unknown) {
    super('The AI service fails at this text', { cause })
  }
}

/** The messages needed for a chat reply are too long for the model. */
export class ReflectionContextLimitError extends Error {}

const errorsCausedByText = new WeakSet<object>()

/**
 * Marks an error as caused by the text that was sent: the AI service works, but its response to this text can't be
 * used.
 */
export function markAsCausedByText<Failure>(error: Failure): Failure {
  if (typeof error === 'object' && error !== null) errorsCausedByText.add(error)
  return error
}

/** The AI service responds with these status codes if it refuses a text, for example because it is too long. */
const REFUSAL_STATUS_CODES = [400, 413, 422]

/**
 * Marks the error as caused by the text that was sent, if the model has refused that text. Don't use this for embedding
 * requests: the embedding model accepts every text, so a refusal means that the service has a problem.
 */
export function markRefusalAsCausedByText<Failure>(error: Failure): Failure {
  const isRefusal = error instanceof AiProviderResponseError && REFUSAL_STATUS_CODES.includes(error.status)
  return isRefusal ? markAsCausedByText(error) : error
}

/**
 * Returns whether the error was caused by the text that was sent, and not by an outage of the AI service: the service
 * refused the text, returned something unusable for it, or keeps failing at it. Such an error ends only the work on
 * this text, and not the other background work.
 */
export function isCausedByText(error: unknown): boolean {
  return getErrorChain(error, 8).some((link) => errorsCausedByText.has(link) || link instanceof AiTextFailedError)
}

/**
 * Returns whether the error should end a whole batch of requests. Only a rate limit does; other errors concern one
 * request.
 */
export function isAiBatchBlockingError(error: unknown): boolean {
  return getErrorChain(error, 8).some((link) => link instanceof AiRateLimitError)
}

/**
 * Returns the error, its cause, the cause of that, and so on. A chain of causes can be long or even circular, so it
 * ends after `maxLength` errors or at the first repetition.
 */
export function getErrorChain(error: unknown, maxLength: number): object[] {
  const chain = new Set<object>()
  let current = error
  while (typeof current === 'object' && current !== null && !chain.has(current) && chain.size < maxLength) {
    chain.add(current)
    current = (current as { cause?: unknown }).cause
  }
  return [...chain]
}
