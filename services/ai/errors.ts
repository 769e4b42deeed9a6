/** How a request to the AI service can fail. Callers tell failures apart by these classes, never by their texts. */

/** The service asks for patience. */
export class AiRateLimitError extends Error {
  override readonly name = 'AiRateLimitError'
  /** How long it asked for, when it said so. */
  readonly retryAfterMs?: number

  constructor(options: { retryAfterMs?: number; cause?: unknown } = {}) {
    super('AI is temporarily rate limited', { cause: options.cause })
    this.retryAfterMs = options.retryAfterMs
  }
}

/** A model's own error, which came back sealed. */
export class AiProviderResponseError extends Error {
  override readonly name = 'AiProviderResponseError'
  readonly provider: string
  readonly status: number
  readonly requestId: string
  readonly body: string
  readonly errorCode?: string

  constructor(answer: { provider: string; status: number; requestId: string; body: string; errorCode?: string }) {
    const { provider, status, requestId, errorCode } = answer
    const code = errorCode ? ` errorCode=${errorCode}` : ''
    super(`${provider} AI request failed: status=${status} requestId=${requestId}${code}`)
    this.provider = provider
    this.status = status
    this.requestId = requestId
    this.body = answer.body
    this.errorCode = errorCode
  }
}

/** The proxy in front of the models refused by itself, in plain text: a token that ran out, say. */
export class TinfoilProxyPlaintextError extends Error {
  override readonly name = 'TinfoilProxyPlaintextError'
  readonly status: number
  readonly statusText: string
  readonly body: string
  readonly requestId?: string
  readonly errorCode?: string
  readonly responseError?: string

  constructor(answer: {
    status: number
    statusText: string
    body: string
    requestId?: string
    errorCode?: string
    responseError?: string
  }) {
    const { status, requestId = 'unknown', errorCode = 'unknown' } = answer
    super(`Confidential AI proxy plaintext error: status=${status} requestId=${requestId} errorCode=${errorCode}`)
    this.status = status
    this.statusText = answer.statusText
    this.body = answer.body
    this.requestId = answer.requestId
    this.errorCode = answer.errorCode
    this.responseError = answer.responseError
  }
}

/** Nobody is signed in any more, so nothing was sent. */
export class AiSessionMissingError extends Error {
  override readonly name = 'AiSessionMissingError'
  constructor() {
    super('There is no session for the AI service')
  }
}

/** The service fails at this very text, as far as can be told. It goes on with others. */
export class AiTextFailedError extends Error {
  override readonly name = 'AiTextFailedError'
  constructor(cause: unknown) {
    super('The AI service fails at this text', { cause })
  }
}

/** One reply of a chat can't be made to fit its model. */
export class ReflectionContextLimitError extends Error {}

const unusableAnswers = new WeakSet<object>()

/** Says of an error that a complete answer caused it, so that it concerns the text that was asked about and nothing else. */
export function markUnusableAnswer<Failure>(error: Failure): Failure {
  if (typeof error === 'object' && error !== null) unusableAnswers.add(error)
  return error
}

/** These refuse the text that was sent: it is too long, say. */
const REFUSALS = [400, 413, 422]

/** The same of a model's refusal. Search vectors don't use it: no text is refused one. */
export function markRefusedText<Failure>(error: Failure): Failure {
  const isRefusal = error instanceof AiProviderResponseError && REFUSALS.includes(error.status)
  return isRefusal ? markUnusableAnswer(error) : error
}

/**
 * Whether the service did answer, but refused this very text or said something that can't be used, or fails at this text alone.
 * Such a failure ends only the work it belongs to; everything else that analysis does goes on.
 */
export function isUnusableAnswer(error: unknown): boolean {
  return causeChain(error, 8).some((link) => unusableAnswers.has(link) || link instanceof AiTextFailedError)
}

/** A rate limit ends a whole batch of requests, where any other failure is the result of its own item. */
export function isAiBatchBlockingError(error: unknown): boolean {
  return causeChain(error, 8).some((link) => link instanceof AiRateLimitError)
}

/** The error and what caused it, as far as it goes: chains may be long and may lead back into themselves. */
export function causeChain(error: unknown, length: number): object[] {
  const links = new Set<object>()
  let link = error
  while (typeof link === 'object' && link !== null && !links.has(link) && links.size < length) {
    links.add(link)
    link = (link as { cause?: unknown }).cause
  }
  return [...links]
}
