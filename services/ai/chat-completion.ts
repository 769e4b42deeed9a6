/** Sends a request to a chat model and returns its complete response, whether it was streamed or not. */

import { randomUUID } from 'node:crypto'
import { createLogger } from '../logging/logger.ts'
import type { AiRequestOptions, ChatCompletionRequest, ChatCompletionResponse } from './chat-types.ts'
import {
  type AiRequestDiagnostics,
  attachAiRequestDiagnostics,
  ensureAiProviderResponseOk,
  getAiErrorDiagnostics,
  getAiResponseDiagnostics,
  normalizeAiProviderTransportError,
} from './diagnostics.ts'
import { markRefusalAsCausedByText } from './errors.ts'
import { parseOpenAiUsage, readOpenAiChatCompletionStream } from './event-stream.ts'
import { getAiProviderAdapter, type PreparedChatRequest } from './provider-adapter.ts'
import { markErrorsAsCausedByText, parseResponseJson } from './response-parsing.ts'

export const CHAT_STREAMING_ENV_VAR = 'CONFIDENTIAL_AI_CHAT_STREAMING_ENABLED'

const log = createLogger('AIRequest')

export function isChatStreamingEnabled(): boolean {
  const value = process.env[CHAT_STREAMING_ENV_VAR]?.trim().toLowerCase() ?? ''
  return ['1', 'true', 'yes', 'on'].includes(value)
}

/** How far a request has come. This is logged if it fails. */
interface Progress {
  phase: 'transport' | 'http_status' | 'stream' | 'response_body'
  diagnostics: AiRequestDiagnostics
}

export async function callChatCompletion(
  chat: ChatCompletionRequest,
  options: AiRequestOptions,
): Promise<ChatCompletionResponse> {
  const adapter = getAiProviderAdapter(options.provider)
  const streaming = options.streaming ?? isChatStreamingEnabled()
  const request = adapter.prepareChatRequest(chat, options, streaming)
  const { model } = request
  const requestId = randomUUID()
  const startedAt = Date.now()
  const diagnostics: AiRequestDiagnostics = {
    requestId,
    provider: adapter.provider,
    model,
    requestName: request.response_format?.json_schema.name ?? 'chat',
    reasoningEffort: request.reasoning_effort,
    streaming,
    timeoutMs: options.timeout,
  }
  const progress: Progress = { phase: 'transport', diagnostics }
  try {
    const completion = await requestCompletion({ request, requestId, streaming, options }, progress)
    attachAiRequestDiagnostics(completion, progress.diagnostics)
    options.onUsage?.({ requestId, model, durationMs: Date.now() - startedAt, usage: completion.usage ?? null })
    return completion
  } catch (thrown) {
    const error = markRefusalAsCausedByText(normalizeAiProviderTransportError(adapter.provider, thrown))
    if (!options.signal?.aborted) logFailure(error, progress, Date.now() - startedAt)
    throw error
  }
}

async function requestCompletion(
  chat: { request: PreparedChatRequest; requestId: string; streaming: boolean; options: AiRequestOptions },
  progress: Progress,
): Promise<ChatCompletionResponse> {
  const { request, requestId, streaming, options } = chat
  const { provider, postChatCompletion } = getAiProviderAdapter(options.provider)
  const response = await postChatCompletion({
    ...options,
    accept: streaming ? 'text/event-stream' : 'application/json',
    body: JSON.stringify(request),
    model: request.model,
    requestId,
  })
  progress.diagnostics = { ...progress.diagnostics, ...getAiResponseDiagnostics(response) }
  progress.phase = 'http_status'
  await ensureAiProviderResponseOk({ provider, response, requestId })
  progress.phase = streaming ? 'stream' : 'response_body'
  return streaming
    ? readOpenAiChatCompletionStream({ response, requestId, requestModel: request.model })
    : readJsonCompletion(response)
}

function logFailure(error: Error, { phase, diagnostics }: Progress, durationMs: number): void {
  const errorDiagnostics = getAiErrorDiagnostics(error)
  const wasLoggedByTransport = errorDiagnostics.phase !== undefined
  if (wasLoggedByTransport) return
  log.error('ai.chat.failed', { ...diagnostics, ...errorDiagnostics, phase, durationMs, cancelled: false })
}

async function readJsonCompletion(response: Response): Promise<ChatCompletionResponse> {
  const body = await response.text()
  return markErrorsAsCausedByText(() => normalizeCompletionResponse(parseResponseJson(body)))
}

export function normalizeCompletionResponse(value: unknown): ChatCompletionResponse {
  if (typeof value !== 'object' || value === null) {
    throw new Error('AI provider returned an invalid chat completion response')
  }
  const { usage, ...completion } = value as ChatCompletionResponse
  return { ...completion, usage: parseOpenAiUsage(usage) }
}
