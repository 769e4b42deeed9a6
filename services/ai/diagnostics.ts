/**
 * Collects what the log may contain about an AI request: ids, numbers and short labels, but never any text of the
 * request or the response. These diagnostics belong to an error or a result object. They are kept in a map, so that the
 * object itself isn't changed.
 */

import { AiProviderResponseError, AiRateLimitError, getErrorChain, TinfoilProxyPlaintextError } from './errors.ts'

export type AiRequestPhase = 'secure_client_ready' | 'context_budget' | 'request' | 'rate_limit_backoff'

export interface AiRequestDiagnostics {
  requestId?: string
  model?: string
  provider?: string
  /** The name of the JSON schema that was requested, or "chat". */
  requestName?: string
  reasoningEffort?: string
  streaming?: boolean
  endpoint?: string
  timeoutMs?: number
  /** The step at which the request failed in `transport.ts`. An error with a phase has already been logged there. */
  phase?: AiRequestPhase
  failurePhase?: 'output_validation'
  readyMs?: number
  durationMs?: number
  cancelled?: boolean
  retryCount?: number
  status?: number
  errorSource?: 'proxy' | 'upstream' | 'unattributed'
  responseRequestId?: string
  upstreamRequestId?: string
  retryAfterSeconds?: number
  proxyRateLimit?: number
  proxyRateLimitRemaining?: number
  proxyRateLimitReset?: number
  hasResponseNonce?: boolean
  providerErrorCode?: string
  providerErrorType?: string
  rateLimitDimension?: 'requests' | 'tokens'
  errorType?: string
  errorCode?: string
  causeType?: string
  causeCode?: string
  validationIssueCount?: number
  validationCodes?: string[]
}

/**
 * A response with this header was encrypted by the model's server. An error response without it comes from the proxy in
 * front of that server.
 */
export const EHBP_RESPONSE_NONCE_HEADER = 'Ehbp-Response-Nonce'

const MAX_DATE_LENGTH = 64

const diagnosticsByObject = new WeakMap<object, AiRequestDiagnostics>()

export function attachAiRequestDiagnostics(target: unknown, diagnostics: AiRequestDiagnostics): void {
  if (typeof target === 'object' && target !== null) diagnosticsByObject.set(target, omitUndefined(diagnostics))
}

/**
 * Collects details for the log from an error and its causes. `value` can also be a result that has diagnostics attached
 * to it.
 */
export function getAiErrorDiagnostics(value: unknown): AiRequestDiagnostics {
  const diagnostics: AiRequestDiagnostics = {}
  for (const [depth, error] of getErrorChain(value, 5).entries()) {
    const isCause = depth > 0
    Object.assign(diagnostics, describeError(error, isCause), diagnosticsByObject.get(error))
  }
  return diagnostics
}

function describeError(error: object, isCause: boolean): AiRequestDiagnostics {
  const { name, code, issues } = error as { name?: unknown; code?: unknown; issues?: unknown }
  const labels = isCause
    ? { causeType: safeLabel(name), causeCode: safeLabel(code) }
    : { errorType: safeLabel(name), errorCode: safeLabel(code) }
  return { ...summarizeIssues(issues), ...omitUndefined(labels) }
}

function summarizeIssues(issues: unknown): AiRequestDiagnostics {
  if (!Array.isArray(issues)) return {}
  const codes = issues.map((issue) => safeLabel(issue?.code)).filter((code) => code !== undefined)
  return { validationIssueCount: issues.length, validationCodes: [...new Set(codes)] }
}

export function getAiResponseDiagnostics({ status, headers }: Response): AiRequestDiagnostics {
  const source = headers.get('X-Orvale-AI-Error-Source')
  return omitUndefined({
    status,
    errorSource: source === 'proxy' || source === 'upstream' ? source : 'unattributed',
    responseRequestId: safeLabel(headers.get('X-Request-Id')),
    upstreamRequestId: safeLabel(headers.get('X-Orvale-Upstream-Request-Id')),
    retryAfterSeconds: numericHeader(headers, 'Retry-After') ?? secondsUntilDate(headers.get('Retry-After')),
    proxyRateLimit: numericHeader(headers, 'X-RateLimit-Limit'),
    proxyRateLimitRemaining: numericHeader(headers, 'X-RateLimit-Remaining'),
    proxyRateLimitReset: numericHeader(headers, 'X-RateLimit-Reset'),
    hasResponseNonce: headers.has(EHBP_RESPONSE_NONCE_HEADER),
  })
}

export function getAiErrorPayloadDiagnostics(body: string): AiRequestDiagnostics {
  const payload = parseJsonObject(body)
  const error = objectOrEmpty(payload.error)
  const message = textOrUndefined(payload.error) ?? textOrUndefined(error.message) ?? ''
  const limitedUnit = /^Rate limit reached for (requests|tokens)\./.exec(message)?.[1]
  return omitUndefined({
    rateLimitDimension: limitedUnit as AiRequestDiagnostics['rateLimitDimension'],
    providerErrorCode: safeLabel(payload.errorCode) ?? safeLabel(error.code),
    providerErrorType: safeLabel(error.type),
  })
}

/** Reads the texts `error` and `errorCode` from an error response. They are undefined if the body isn't JSON. */
function parseProxyErrorPayload(body: string): { error?: string; errorCode?: string } {
  const { error, errorCode } = parseJsonObject(body)
  return { error: textOrUndefined(error), errorCode: textOrUndefined(errorCode) }
}

/**
 * Throws an error if the response has an error status. Otherwise, this function doesn't read the body, so that the
 * caller can read it.
 */
export async function ensureAiProviderResponseOk(options: ProviderResponse): Promise<void> {
  if (!options.response.ok) throw await createProviderResponseError(options)
}

interface ProviderResponse {
  provider: string
  response: Response
  requestId: string
}

/**
 * Reads an error response. Returns an `AiRateLimitError` for a rate limit, and otherwise an `AiProviderResponseError`.
 */
export async function createProviderResponseError({ provider, response, requestId }: ProviderResponse): Promise<Error> {
  const { status } = response
  const body = await response.text()
  const payload = getAiErrorPayloadDiagnostics(body)
  const diagnostics = { ...getAiResponseDiagnostics(response), ...payload, requestId }
  const errorCode = parseProxyErrorPayload(body).errorCode ?? payload.providerErrorCode
  const responseError = new AiProviderResponseError({ provider, status, requestId, body, errorCode })
  const isRateLimit = status === 429
  const error = isRateLimit ? toRateLimitError(responseError, diagnostics.retryAfterSeconds) : responseError
  attachAiRequestDiagnostics(error, diagnostics)
  return error
}

function toRateLimitError(cause: AiProviderResponseError, retryAfterSeconds?: number): AiRateLimitError {
  const retryAfterMs = retryAfterSeconds === undefined ? undefined : retryAfterSeconds * 1000
  return new AiRateLimitError({ retryAfterMs, cause })
}

export async function buildPlaintextProxyError(response: Response): Promise<TinfoilProxyPlaintextError> {
  const body = await response.text()
  const payload = getAiErrorPayloadDiagnostics(body)
  const { error: responseError, errorCode = payload.providerErrorCode } = parseProxyErrorPayload(body)
  const error = new TinfoilProxyPlaintextError({
    status: response.status,
    statusText: response.statusText,
    body,
    requestId: response.headers.get('X-Request-Id') ?? undefined,
    errorCode,
    responseError,
  })
  attachAiRequestDiagnostics(error, { ...getAiResponseDiagnostics(response), ...payload })
  return error
}

export function normalizeAiProviderTransportError(provider: string, error: unknown): Error {
  return error instanceof Error ? error : new Error(`${provider} AI transport failed: ${String(error)}`)
}

/**
 * Returns a value for the log, but only if it is a short label. Without spaces, it can't contain a sentence from the
 * journal.
 */
export function safeLabel(value: unknown): string | undefined {
  return typeof value === 'string' && /^[\w.:-]{1,128}$/.test(value) ? value : undefined
}

export function numericHeader(headers: Headers, name: string): number | undefined {
  const value = headers.get(name)
  return value !== null && /^\d+(\.\d+)?$/.test(value) ? Number(value) : undefined
}

function secondsUntilDate(headerValue: string | null): number | undefined {
  if (!headerValue || headerValue.length > MAX_DATE_LENGTH) return undefined
  const date = Date.parse(headerValue)
  return Number.isNaN(date) ? undefined : Math.max(0, Math.ceil((date - Date.now()) / 1000))
}

function parseJsonObject(body: string): Record<string, unknown> {
  try {
    return objectOrEmpty(JSON.parse(body))
  } catch {
    return {}
  }
}

const objectOrEmpty = (value: unknown) =>
  (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>
const textOrUndefined = (value: unknown) => (typeof value === 'string' ? value : undefined)

/** Removes undefined fields, so that they don't overwrite known values when objects are merged. */
function omitUndefined<Fields extends object>(record: Fields): Fields {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Fields
}
