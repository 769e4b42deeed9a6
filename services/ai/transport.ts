/**
 * Sends all requests to the AI service. A request is shortened to fit its model, encrypted, and sent with a valid
 * access token. Failures are logged here, unless the caller has cancelled the request.
 */

import { abortBodyWithSignal, combineSignals, rejectOnAbort, waitForRetry } from '../abort.ts'
import { createLogger } from '../logging/logger.ts'
import { isAnalysisRequest } from './analysis-policy.ts'
import { type AttestedClient, getSecureClient } from './attested-client.ts'
import type { AccessToken } from './chat-types.ts'
import {
  type AiRequestDiagnostics,
  type AiRequestPhase,
  attachAiRequestDiagnostics,
  buildPlaintextProxyError,
  createProviderResponseError,
  EHBP_RESPONSE_NONCE_HEADER,
  getAiErrorDiagnostics,
} from './diagnostics.ts'
import { AiRateLimitError, AiSessionMissingError } from './errors.ts'
import { fitTinfoilRequestBody } from './request-budget.ts'

export const TINFOIL_PROXY_PATHS = {
  CHAT_COMPLETIONS: 'v1/chat/completions',
  RESPONSES: 'v1/responses',
  EMBEDDINGS: 'v1/embeddings',
  DECISIONS: 'v1/decisions',
} as const

export const DEFAULT_AI_REQUEST_TIMEOUT_MS = 600_000

const MAX_RATE_LIMIT_RETRIES = 4
const MAX_BACKOFF_MS = 30_000

export interface ProxyRequest {
  path: string
  model: string
  /** The request: a JSON object as text. */
  body: string
  accessToken: AccessToken
  proxyUrl: string
  requestId?: string
  accept?: 'application/json' | 'text/event-stream'
  /** Milliseconds until the last byte of the response must have arrived. */
  timeout?: number
  signal?: AbortSignal
}

const log = createLogger('AIRequest')

/** How far a request has come. This is logged if it fails. */
interface Progress {
  phase: AiRequestPhase
  readyMs?: number
  retryCount: number
  rateLimit?: AiRateLimitError
}

/**
 * Sends a request and returns the response. This can also be an error response from the model's server, so call
 * `ensureAiProviderResponseOk` before reading the body. The caller's signal and the timeout also apply while the body
 * is read.
 */
export async function postToTinfoilProxy(request: ProxyRequest): Promise<Response> {
  const { requestId, model, path: endpoint, timeout: timeoutMs = DEFAULT_AI_REQUEST_TIMEOUT_MS } = request
  const context: AiRequestDiagnostics = { requestId, model, endpoint, timeoutMs }
  const progress: Progress = { phase: 'secure_client_ready', retryCount: 0 }
  const startedAt = performance.now()
  const elapsed = () => Math.round(performance.now() - startedAt)
  const combined = combineSignals([request.signal], timeoutMs)
  try {
    combined.signal.throwIfAborted()
    progress.phase = 'context_budget'
    const body = fitTinfoilRequestBody(request)
    progress.phase = 'secure_client_ready'
    const client = await getSecureClient(request.proxyUrl, combined.signal)
    progress.readyMs = elapsed()
    const hasTimeFor = (waitMs: number) => elapsed() + waitMs < timeoutMs
    const attempts = { context, progress, hasTimeFor, signal: combined.signal }
    const response = await sendWithRetries(client, { ...request, body }, attempts)
    return abortBodyWithSignal(response, combined)
  } catch (error) {
    combined.release()
    const cancelled = request.signal?.aborted === true
    const hasTimedOut = combined.signal.aborted && !cancelled
    // If the time ran out because of a rate limit, throw the rate limit error. A timeout error would look as if the
    // service were down.
    const failure = hasTimedOut && progress.rateLimit ? progress.rateLimit : error
    reportFailure(failure, { context, progress, durationMs: elapsed(), cancelled })
    throw failure
  }
}

/** Adds the known details of the request to the error. Logs the error, unless the caller has cancelled the request. */
function reportFailure(
  failure: unknown,
  request: { context: AiRequestDiagnostics; progress: Progress; durationMs: number; cancelled: boolean },
): void {
  const { context, progress, durationMs, cancelled } = request
  const { rateLimit: _, ...loggedProgress } = progress
  const errorDiagnostics = getAiErrorDiagnostics(failure)
  const diagnostics = { ...context, ...errorDiagnostics, ...loggedProgress, durationMs, cancelled }
  attachAiRequestDiagnostics(failure, diagnostics)
  if (!cancelled) log.error('ai.transport.failed', diagnostics)
}

/**
 * Sends a request, and tries again after a rate limit. Requests of background work are not repeated here, because
 * `AnalysisRequestPolicy` makes all of them wait together.
 */
async function sendWithRetries(
  client: AttestedClient,
  request: ProxyRequest,
  attempts: {
    context: AiRequestDiagnostics
    progress: Progress
    hasTimeFor: (waitMs: number) => boolean
    signal: AbortSignal
  },
): Promise<Response> {
  const { context, progress, hasTimeFor, signal } = attempts
  for (;;) {
    progress.phase = 'request'
    try {
      return await fetchSecureResponse(client, request, signal)
    } catch (error) {
      if (!(error instanceof AiRateLimitError)) throw error
      progress.rateLimit = error
      const waitMs = getRetryDelayMs(progress.retryCount, error.retryAfterMs)
      const canRetry = !isAnalysisRequest() && progress.retryCount < MAX_RATE_LIMIT_RETRIES && hasTimeFor(waitMs)
      if (!canRetry) throw error
      progress.retryCount += 1
      progress.phase = 'rate_limit_backoff'
      if (progress.retryCount === 1) {
        const details = { ...context, ...getAiErrorDiagnostics(error), retryCount: 1, waitMs }
        log.warn('ai.transport.retry_scheduled', details)
      }
      await waitForRetry(waitMs, signal)
    }
  }
}

/** Returns the attestation, which proves what program the AI service is running. The window shows it to the user. */
export async function getTinfoilVerificationDocument(proxyUrl: string): Promise<unknown> {
  const client = await getSecureClient(proxyUrl, AbortSignal.timeout(DEFAULT_AI_REQUEST_TIMEOUT_MS))
  return client.getVerificationDocument()
}

/** Sends a request once. Throws an error if the proxy in front of the model's server responds with an error. */
async function fetchSecureResponse(
  client: AttestedClient,
  request: ProxyRequest,
  signal: AbortSignal,
): Promise<Response> {
  const { path, accessToken, body, requestId } = request
  const token = await rejectOnAbort(resolveAccessToken(accessToken), signal)
  if (!token) throw new AiSessionMissingError()
  const init = { method: 'POST', headers: createHeaders(request, token), body, signal }
  const response = await rejectOnAbort(client.fetch(normalizeProxyPath(path), init), signal)
  // The text of the error may never arrive, so stop reading when the signal is aborted.
  if (!response.ok) await rejectOnAbort(throwIfProxyError(response, requestId), signal)
  return response
}

async function resolveAccessToken(accessToken: AccessToken): Promise<string | null> {
  return typeof accessToken === 'function' ? accessToken() : accessToken
}

function createHeaders({ accept, model, requestId }: ProxyRequest, token: string): Record<string, string> {
  return {
    'Content-Type': 'application/json',
    Accept: accept ?? 'application/json',
    Authorization: `Bearer ${token}`,
    'X-Model': model,
    ...(requestId && { 'X-Request-Id': requestId }),
  }
}

/** Throws an error for a rate limit or an error of the proxy. Does nothing for an error of the model's server. */
async function throwIfProxyError(response: Response, requestId = 'unknown'): Promise<void> {
  const isRateLimit = response.status === 429
  if (isRateLimit) throw await createProviderResponseError({ provider: 'tinfoil', response, requestId })
  const isFromModelServer = response.headers.has(EHBP_RESPONSE_NONCE_HEADER)
  if (!isFromModelServer) throw await buildPlaintextProxyError(response)
}

export function normalizeProxyPath(path: string): string {
  return path.replace(/^\/+/, '')
}

/**
 * Returns how long to wait before the next attempt: twice as long each time, or as long as the service asks for, if
 * that is longer. A random part keeps many clients from sending their requests at the same moment.
 */
function getRetryDelayMs(retryCount: number, retryAfterMs = 0): number {
  const backoffMs = Math.min(MAX_BACKOFF_MS, 1000 * 2 ** retryCount)
  const jitterMs = Math.floor(Math.random() * 250)
  return Math.max(retryAfterMs, backoffMs) + jitterMs
}
