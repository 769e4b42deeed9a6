/** Adapts chat requests to the AI service that is used. There is only one service so far. */

import type { AiProvider, AiRequestOptions, ChatCompletionRequest } from './chat-types.ts'
import { type ProxyRequest, postToTinfoilProxy, TINFOIL_PROXY_PATHS } from './transport.ts'

/**
 * Both fields are plain strings here, so code that takes this type has no missing values to
 * handle.
 */
export type PreparedChatRequest = ChatCompletionRequest & { model: string; reasoning_effort: string }

interface AiProviderAdapter {
  provider: AiProvider
  resolveModel(model: string): string
  prepareChatRequest(
    request: ChatCompletionRequest,
    options: Pick<AiRequestOptions, 'model' | 'reasoning_effort'>,
    streaming: boolean,
  ): PreparedChatRequest
  postChatCompletion(request: Omit<ProxyRequest, 'path'>): Promise<Response>
}

const tinfoilAdapter: AiProviderAdapter = {
  provider: 'tinfoil',
  resolveModel: (model) => model,
  // An empty model name counts as missing because of `||`, so the options are used instead,
  // whereas `??` keeps an empty effort. Without streaming nothing is spread, so a `stream` value
  // that is already in the request stays as it is.
  prepareChatRequest: (request, options, streaming) => ({
    ...request,
    model: tinfoilAdapter.resolveModel(request.model || options.model || ''),
    reasoning_effort: request.reasoning_effort ?? options.reasoning_effort ?? 'high',
    ...(streaming && { stream: true }),
  }),
  // The path comes after the spread, so nothing in `request` can replace it.
  postChatCompletion: (request) => postToTinfoilProxy({ ...request, path: TINFOIL_PROXY_PATHS.CHAT_COMPLETIONS }),
}

/**
 * The Record type makes the compiler demand an adapter for each provider.
 */
const ADAPTERS: Record<AiProvider, AiProviderAdapter> = { tinfoil: tinfoilAdapter }

export const getAiProviderAdapter = (provider: AiProvider = 'tinfoil') => ADAPTERS[provider]

export function resolveAiProviderModel(provider: AiProvider | undefined, model: string): string {
  return getAiProviderAdapter(provider).resolveModel(model)
}
