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
import { getAiProviderAdapter } from './provider-adapter.ts'
import { markErrorsAsCausedByText, parseResponseJson } from './response-parsing.ts'

export const CHAT_STREAMING_ENV_VAR = 'CONFIDENTIAL_AI_CHAT_STREAMING_ENABLED'

const log = createLogger('AIRequest')

export function isChatStreamingEnabled(): boolean {
  const value = process.env[CHAT_STREAMING_ENV_VAR]?.trim().toLowerCase() ?? ''
  return ['1', 'true', 'yes', 'on'].includes(value)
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
  const context: AiRequestDiagnostics = {
    requestId,
    provider: adapter.provider,
    model,
    requestName: request.response_format?.json_schema.name ?? 'chat',
    reasoningEffort: request.reasoning_effort,
    streaming,
    timeoutMs: options.timeout,
  }
  let diagnostics = context
  let phase = 'transport'

  try {
    const response = await adapter.postChatCompletion({
      ...options,
      accept: streaming ? 'text/event-stream' : 'application/json',
      body: JSON.stringify(request),
      model,
      requestId,
    })
    diagnostics = { ...context, ...getAiResponseDiagnostics(response) }
    phase = 'http_status'
    await ensureAiProviderResponseOk({ provider: adapter.provider, response, requestId })
    phase = streaming ? 'stream' : 'response_body'
    const completion = streaming
      ? await readOpenAiChatCompletionStream({ response, requestId, requestModel: model })
      : await readJsonCompletion(response)
    attachAiRequestDiagnostics(completion, diagnostics)
    options.onUsage?.({ requestId, model, durationMs: Date.now() - startedAt, usage: completion.usage ?? null })
    return completion
  } catch (thrown) {
    const error = markRefusalAsCausedByText(normalizeAiProviderTransportError(adapter.provider, thrown))
    const errorDiagnostics = getAiErrorDiagnostics(error)
    // An error with a phase comes from the transport, which has already logged it.
    if (!options.signal?.aborted && !errorDiagnostics.phase) {
      const durationMs = Date.now() - startedAt
      log.error('ai.chat.failed', { ...diagnostics, ...errorDiagnostics, phase, durationMs, cancelled: false })
    }
    throw error
  }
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
