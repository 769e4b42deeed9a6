/**
 * The one way to the AI service. A request is made to fit its model, sealed, and sent with the token of its moment. What
 * comes back is handed on unread. A failure is logged here, once, unless the caller gave up.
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
const LONGEST_OWN_BACKOFF_MS = 30_000

export interface ProxyPost {
  path: string
  model: string
  /** A JSON object. */
  body: string
  accessToken: AccessToken
  proxyUrl: string
  requestId?: string
  accept?: 'application/json' | 'text/event-stream'
  /** Until the last byte of the answer. */
  timeout?: number
  signal?: AbortSignal
}

const log = createLogger('AIRequest')

/** How far a request has come, for the record of its failure. */
interface Progress {
  phase: AiRequestPhase
  readyMs?: number
  retryCount: number
  /** The last time that the service asked for patience. */
  rateLimit?: AiRateLimitError
}

/**
 * Answers a good response, or a model's own error, which `ensureAiProviderResponseOk` then throws. The body obeys the
 * caller's signal and the time limit until its end.
 */
export async function postToTinfoilProxy(post: ProxyPost): Promise<Response> {
  const { requestId, model, path: endpoint, timeout: timeoutMs = DEFAULT_AI_REQUEST_TIMEOUT_MS } = post
  const context: AiRequestDiagnostics = { requestId, model, endpoint, timeoutMs }
  const progress: Progress = { phase: 'secure_client_ready', retryCount: 0 }
  const startedAt = performance.now()
  const elapsed = () => Math.round(performance.now() - startedAt)
  const joined = combineSignals([post.signal], timeoutMs)
  try {
    joined.signal.throwIfAborted()
    progress.phase = 'context_budget'
    const body = fitTinfoilRequestBody(post)
    progress.phase = 'secure_client_ready'
    const client = await getSecureClient(post.proxyUrl, joined.signal)
    progress.readyMs = elapsed()
    const canWait = (waitMs: number) => elapsed() + waitMs < timeoutMs
    const response = await sendPatiently(
      client,
      { ...post, body },
      { context, progress, canWait, signal: joined.signal },
    )
    return abortBodyWithSignal(response, joined)
  } catch (error) {
    joined.end()
    const cancelled = post.signal?.aborted === true
    const { rateLimit, ...reached } = progress
    // Time that ran out while the service asked for patience is its rate limit, not an outage.
    const failure = rateLimit && joined.signal.aborted && !cancelled ? rateLimit : error
    const record = { ...context, ...getAiErrorDiagnostics(failure), ...reached, durationMs: elapsed(), cancelled }
    attachAiRequestDiagnostics(failure, record)
    if (!cancelled) log.error('ai.transport.failed', record)
    throw failure
  }
}

/** Repeats what met a rate limit. Background work leaves that to its own policy, which holds all of it back together. */
async function sendPatiently(
  client: AttestedClient,
  post: ProxyPost,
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
      return await send(client, post, signal)
    } catch (error) {
      if (isAnalysisRequest() || !(error instanceof AiRateLimitError)) throw error
      progress.rateLimit = error
      const waitMs = backoff(progress.retryCount, error.retryAfterMs)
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

/** The proof of what runs behind the AI proxy, for the window to show. */
export async function getTinfoilVerificationDocument(proxyUrl: string): Promise<unknown> {
  const client = await getSecureClient(proxyUrl, AbortSignal.timeout(DEFAULT_AI_REQUEST_TIMEOUT_MS))
  return client.getVerificationDocument()
}

async function send(client: AttestedClient, post: ProxyPost, signal: AbortSignal): Promise<Response> {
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
  // An error's text may fail to come as well.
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

/** The service's own wish can only lengthen a wait. The odd milliseconds keep many clients from coming back at once. */
function backoff(retryCount: number, retryAfterMs = 0): number {
  const own = Math.min(LONGEST_OWN_BACKOFF_MS, 1000 * 2 ** retryCount)
  return Math.max(retryAfterMs, own) + Math.floor(Math.random() * 250)
}
