import { randomUUID } from 'node:crypto'
import type { ReflectReasoningEffort } from '#shared/models.ts'
import type { AccessToken, AiProvider, ChatCompletionRequest } from './chat-types.ts'
import { ensureAiProviderResponseOk, normalizeAiProviderTransportError } from './diagnostics.ts'
import { getAiProviderAdapter, type PreparedChatRequest } from './provider-adapter.ts'

export interface ChatPostSettings {
  provider?: AiProvider
  accessToken: AccessToken
  proxyUrl: string
  model: string
  reasoningEffort?: ReflectReasoningEffort
  signal?: AbortSignal
  timeout?: number
}

/**
 * Sends a chat request and returns the response with its body unread, so that the chat can show the reply while it
 * arrives.
 */
export async function postChat(options: {
  base: ChatPostSettings
  request: ChatCompletionRequest
  streaming: boolean
}): Promise<{ response: Response; requestId: string; request: PreparedChatRequest }> {
  const { base, streaming } = options
  const { accessToken, proxyUrl, signal, timeout, model, reasoningEffort } = base
  const adapter = getAiProviderAdapter(base.provider)
  const requestId = randomUUID()
  const request = adapter.prepareChatRequest(options.request, { model, reasoning_effort: reasoningEffort }, streaming)
  try {
    const response = await adapter.postChatCompletion({
      accept: streaming ? 'text/event-stream' : 'application/json',
      body: JSON.stringify(request),
      model: request.model,
      accessToken,
      proxyUrl,
      requestId,
      signal,
      timeout,
    })
    await ensureAiProviderResponseOk({ provider: adapter.provider, response, requestId })
    return { response, requestId, request }
  } catch (error) {
    throw normalizeAiProviderTransportError(adapter.provider, error)
  }
}
