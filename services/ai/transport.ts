/**
 * The one way to the AI service. A request is made to fit its model, sealed, and sent with the token of its moment. What
 * comes back is handed on unread. A failure is logged here, once, unless the caller gave up.
 */

import { joinSignals, orAborted, waitForRetry, withSignalledBody } from '../abort.ts'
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

/**
 * Answers a good response, or a model's own error, which `ensureAiProviderResponseOk` then throws. The body obeys the
 * caller's signal and the time limit until its end.
 */
export async function postToTinfoilProxy(post: ProxyPost): Promise<Response> {
  const { requestId, model, path: endpoint, timeout: timeoutMs = DEFAULT_AI_REQUEST_TIMEOUT_MS } = post
  const context: AiRequestDiagnostics = { requestId, model, endpoint, timeoutMs }
  const startedAt = performance.now()
  const elapsed = () => Math.round(performance.now() - startedAt)
  const joined = joinSignals([post.signal], timeoutMs)
  const { signal } = joined
  let phase: AiRequestPhase = 'secure_client_ready'
  let readyMs: number | undefined
  let retryCount = 0
  let rateLimit: AiRateLimitError | undefined

  try {
    signal.throwIfAborted()
    phase = 'context_budget'
    const body = fitTinfoilRequestBody(post)
    phase = 'secure_client_ready'
    const client = await getSecureClient(post.proxyUrl, signal)
    readyMs = elapsed()
    for (;;) {
      phase = 'request'
      try {
        return withSignalledBody(await send(client, { ...post, body }, signal), joined)
      } catch (error) {
        // Background work holds back all together, by its own policy.
        if (isAnalysisRequest() || !(error instanceof AiRateLimitError)) throw error
        rateLimit = error
      }
      const waitMs = backoff(retryCount, rateLimit.retryAfterMs)
      if (retryCount === MAX_RATE_LIMIT_RETRIES || elapsed() + waitMs >= timeoutMs) throw rateLimit
      retryCount += 1
      phase = 'rate_limit_backoff'
      if (retryCount === 1) {
        log.warn('ai.transport.retry_scheduled', {
          ...context,
          ...getAiErrorDiagnostics(rateLimit),
          retryCount,
          waitMs,
        })
      }
      await waitForRetry(waitMs, signal)
    }
  } catch (error) {
    joined.end()
    const cancelled = post.signal?.aborted === true
    // Time that ran out while the service asked for patience is its rate limit, not an outage.
    const failure = rateLimit && signal.aborted && !cancelled ? rateLimit : error
    const outcome = { phase, readyMs, durationMs: elapsed(), cancelled, retryCount }
    const record = { ...context, ...getAiErrorDiagnostics(failure), ...outcome }
    attachAiRequestDiagnostics(failure, record)
    if (!cancelled) log.error('ai.transport.failed', record)
    throw failure
  }
}

/** The proof of what runs behind the AI proxy, for the window to show. */
export async function getTinfoilVerificationDocument(proxyUrl: string): Promise<unknown> {
  const client = await getSecureClient(proxyUrl, AbortSignal.timeout(DEFAULT_AI_REQUEST_TIMEOUT_MS))
  return client.getVerificationDocument()
}

async function send(client: AttestedClient, post: ProxyPost, signal: AbortSignal): Promise<Response> {
  const { accessToken, requestId } = post
  const token = await orAborted(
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
  const answer = client.fetch(normalizeProxyPath(post.path), { method: 'POST', headers, body: post.body, signal })
  const response = await orAborted(answer, signal)
  if (response.status === 429) {
    await ensureAiProviderResponseOk({ provider: 'tinfoil', response, requestId: requestId ?? 'unknown' })
  }
  if (!response.ok && !response.headers.has(EHBP_RESPONSE_NONCE_HEADER)) throw await buildPlaintextProxyError(response)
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
