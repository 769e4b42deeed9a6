/**
 * What may be said of a request in a log: ids, numbers and short labels, never a word of what was asked or answered. The
 * record is kept beside an error or a result, and goes away with it.
 */

import { AiProviderResponseError, AiRateLimitError, causeChain, TinfoilProxyPlaintextError } from './errors.ts'

export type AiRequestPhase = 'secure_client_ready' | 'context_budget' | 'request' | 'rate_limit_backoff'

export interface AiRequestDiagnostics {
  requestId?: string
  model?: string
  provider?: string
  /** What the answer is for: the name of its form, or "chat". */
  requestName?: string
  reasoningEffort?: string
  streaming?: boolean
  endpoint?: string
  timeoutMs?: number
  /** Where the transport failed. Such a failure is in the log already. */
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

/** Its presence says that a body came sealed from the models, and not from the proxy in front of them. */
export const EHBP_RESPONSE_NONCE_HEADER = 'Ehbp-Response-Nonce'

const records = new WeakMap<object, AiRequestDiagnostics>()

export function attachAiRequestDiagnostics(target: unknown, record: AiRequestDiagnostics): void {
  if (typeof target === 'object' && target !== null) records.set(target, withoutGaps(record))
}

/** What is known of an error and its causes, or of a result. */
export function getAiErrorDiagnostics(value: unknown): AiRequestDiagnostics {
  const known: AiRequestDiagnostics = {}
  causeChain(value, 5).forEach((link, depth) => {
    const { name, code, issues } = link as { name?: unknown; code?: unknown; issues?: unknown }
    if (Array.isArray(issues)) {
      known.validationIssueCount = issues.length
      known.validationCodes = [
        ...new Set(issues.map((issue) => safeLabel(issue?.code)).filter((label) => label !== undefined)),
      ]
    }
    const labels =
      depth === 0
        ? { errorType: safeLabel(name), errorCode: safeLabel(code) }
        : { causeType: safeLabel(name), causeCode: safeLabel(code) }
    Object.assign(known, withoutGaps(labels), records.get(link))
  })
  return known
}

export function getAiResponseDiagnostics({ status, headers }: Response): AiRequestDiagnostics {
  const source = headers.get('X-Orvale-AI-Error-Source')
  return withoutGaps({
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
  const payload = parseFields(body)
  const { error } = payload
  const { code, type, message } = fieldsOf(error)
  const text = typeof error === 'string' ? error : message
  const dimension = typeof text === 'string' ? /^Rate limit reached for (requests|tokens)\./.exec(text)?.[1] : undefined
  return withoutGaps({
    rateLimitDimension: dimension as AiRequestDiagnostics['rateLimitDimension'],
    providerErrorCode: safeLabel(payload.errorCode) ?? safeLabel(code),
    providerErrorType: safeLabel(type),
  })
}

/** Lets a good answer pass unread, and throws what a bad one says. */
export async function ensureAiProviderResponseOk(answer: {
  provider: string
  response: Response
  requestId: string
}): Promise<void> {
  const { provider, response, requestId } = answer
  if (response.ok) return
  const { status } = response
  const body = await response.text()
  const payload = getAiErrorPayloadDiagnostics(body)
  const record = { ...getAiResponseDiagnostics(response), ...payload, requestId }
  const errorCode = textOf(parseFields(body).errorCode) ?? payload.providerErrorCode
  const refusal = new AiProviderResponseError({ provider, status, requestId, body, errorCode })
  const seconds = record.retryAfterSeconds
  const error =
    status === 429
      ? new AiRateLimitError({ retryAfterMs: seconds === undefined ? undefined : seconds * 1000, cause: refusal })
      : refusal
  attachAiRequestDiagnostics(error, record)
  throw error
}

export async function buildPlaintextProxyError(response: Response): Promise<TinfoilProxyPlaintextError> {
  const body = await response.text()
  const payload = getAiErrorPayloadDiagnostics(body)
  const fields = parseFields(body)
  const error = new TinfoilProxyPlaintextError({
    status: response.status,
    statusText: response.statusText,
    body,
    requestId: response.headers.get('X-Request-Id') ?? undefined,
    errorCode: textOf(fields.errorCode) ?? payload.providerErrorCode,
    responseError: textOf(fields.error),
  })
  attachAiRequestDiagnostics(error, { ...getAiResponseDiagnostics(response), ...payload })
  return error
}

/** Whatever was thrown, as an error. */
export function normalizeAiProviderTransportError(provider: string, error: unknown): Error {
  return error instanceof Error ? error : new Error(`${provider} AI transport failed: ${String(error)}`)
}

/** A short label that can hold no sentence. */
export function safeLabel(value: unknown): string | undefined {
  return typeof value === 'string' && /^[\w.:-]{1,128}$/.test(value) ? value : undefined
}

export function numericHeader(headers: Headers, name: string): number | undefined {
  const value = headers.get(name)
  return value !== null && /^\d+(\.\d+)?$/.test(value) ? Number(value) : undefined
}

function secondsUntilDate(value: string | null): number | undefined {
  const date = value && value.length <= 64 ? Date.parse(value) : Number.NaN
  return Number.isNaN(date) ? undefined : Math.max(0, Math.ceil((date - Date.now()) / 1000))
}

function parseFields(body: string): Record<string, unknown> {
  try {
    return fieldsOf(JSON.parse(body))
  } catch {
    return {}
  }
}

const fieldsOf = (value: unknown) =>
  (typeof value === 'object' && value !== null ? value : {}) as Record<string, unknown>
const textOf = (value: unknown) => (typeof value === 'string' ? value : undefined)

/** An absent field must not replace one that is known. */
function withoutGaps<Fields extends object>(record: Fields): Fields {
  return Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined)) as Fields
}
