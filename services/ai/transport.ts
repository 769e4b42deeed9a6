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
  EHBP_RESPONSE_NONCE_HEADER,
  ensureAiProviderResponseOk,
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
  /** A JSON object. */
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
  /** The last rate limit error of this request. */
  rateLimit?: AiRateLimitError
}

/**
 * Sends a request and returns the response. This can also be an error response from the model's server, so call
 * `ensureAiProviderResponseOk` before reading the body. The caller's signal and the timeout also apply while the body
 * is read.
 */
export async function postToTinfoilProxy(post: ProxyRequest): Promise<Response> {
  const { requestId, model, path: endpoint, timeout: timeoutMs = DEFAULT_AI_REQUEST_TIMEOUT_MS } = post
  const context: AiRequestDiagnostics = { requestId, model, endpoint, timeoutMs }
  const progress: Progress = { phase: 'secure_client_ready', retryCount: 0 }
  const startedAt = performance.now()
  const elapsed = () => Math.round(performance.now() - startedAt)
  const combined = combineSignals([post.signal], timeoutMs)
  try {
    combined.signal.throwIfAborted()
    progress.phase = 'context_budget'
    const body = fitTinfoilRequestBody(post)
    progress.phase = 'secure_client_ready'
    const client = await getSecureClient(post.proxyUrl, combined.signal)
    progress.readyMs = elapsed()
    const canWait = (waitMs: number) => elapsed() + waitMs < timeoutMs
    const response = await sendWithRetries(
      client,
      { ...post, body },
      { context, progress, canWait, signal: combined.signal },
    )
    return abortBodyWithSignal(response, combined)
  } catch (error) {
    combined.end()
    const cancelled = post.signal?.aborted === true
    const { rateLimit, ...reached } = progress
    // If the time ran out because of a rate limit, throw the rate limit error. A timeout error would look as if the
    // service were down.
    const failure = rateLimit && combined.signal.aborted && !cancelled ? rateLimit : error
    const record = { ...context, ...getAiErrorDiagnostics(failure), ...reached, durationMs: elapsed(), cancelled }
    attachAiRequestDiagnostics(failure, record)
    if (!cancelled) log.error('ai.transport.failed', record)
    throw failure
  }
}

/**
 * Sends a request, and tries again after a rate limit. Requests of background work are not repeated here, because
 * `AnalysisRequestPolicy` makes all of them wait together.
 */
async function sendWithRetries(
  client: AttestedClient,
  post: ProxyRequest,
  work: {
    context: AiRequestDiagnostics
    progress: Progress
    canWait: (waitMs: number) => boolean
    signal: AbortSignal
  },
): Promise<Response> {
  const { context, progress, canWait, signal } = work
  for (;;) {
    progress.phase = 'request'
    try {
      return await fetchSecureResponse(client, post, signal)
    } catch (error) {
      if (isAnalysisRequest() || !(error instanceof AiRateLimitError)) throw error
      progress.rateLimit = error
      const waitMs = getRetryDelayMs(progress.retryCount, error.retryAfterMs)
      if (progress.retryCount === MAX_RATE_LIMIT_RETRIES || !canWait(waitMs)) throw error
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

/** Returns the attestation of the AI service, which the window shows to the user. */
export async function getTinfoilVerificationDocument(proxyUrl: string): Promise<unknown> {
  const client = await getSecureClient(proxyUrl, AbortSignal.timeout(DEFAULT_AI_REQUEST_TIMEOUT_MS))
  return client.getVerificationDocument()
}

async function fetchSecureResponse(client: AttestedClient, post: ProxyRequest, signal: AbortSignal): Promise<Response> {
  const { accessToken, requestId } = post
  const token = await rejectOnAbort(
    Promise.resolve(typeof accessToken === 'function' ? accessToken() : accessToken),
    signal,
  )
  if (!token) throw new AiSessionMissingError()
  const headers: Record<string, string> = {
    'Content-Type': 'application/json',
    Accept: post.accept ?? 'application/json',
    Authorization: `Bearer ${token}`,
    'X-Model': post.model,
    ...(requestId && { 'X-Request-Id': requestId }),
  }
  const path = normalizeProxyPath(post.path)
  const response = await rejectOnAbort(client.fetch(path, { method: 'POST', headers, body: post.body, signal }), signal)
  // The error's text may never arrive, so the signal must be able to end the reading.
  if (response.status === 429) {
    const answer = { provider: 'tinfoil', response, requestId: requestId ?? 'unknown' }
    await rejectOnAbort(ensureAiProviderResponseOk(answer), signal)
  }
  if (!response.ok && !response.headers.has(EHBP_RESPONSE_NONCE_HEADER)) {
    throw await rejectOnAbort(buildPlaintextProxyError(response), signal)
  }
  return response
}

export function normalizeProxyPath(path: string): string {
  return path.replace(/^\/+/, '')
}

/**
 * Returns how long to wait before the next attempt. The service can only ask for a longer wait. A random part keeps
 * many clients from returning at the same moment.
 */
function getRetryDelayMs(retryCount: number, retryAfterMs = 0): number {
  const own = Math.min(MAX_BACKOFF_MS, 1000 * 2 ** retryCount)
  return Math.max(retryAfterMs, own) + Math.floor(Math.random() * 250)
}
