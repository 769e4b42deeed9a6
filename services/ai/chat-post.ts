import type { ReflectReasoningEffort } from '#shared/models.ts'
import type { AccessToken, ChatCompletionRequest } from './chat-types.ts'

export interface ChatPostSettings {
  provider?: string
  accessToken: AccessToken
  proxyUrl: string
  model: string
  reasoningEffort?: ReflectReasoningEffort
  signal?: AbortSignal
  timeout?: number
}

/** Sends what a chat asks and hands back the answer unread, so that the chat can show it while it grows. */
export async function postChat(_post: {
  base: ChatPostSettings
  request: ChatCompletionRequest
  streaming: boolean
}): Promise<{ response: Response; requestId: string; request: ChatCompletionRequest }> {
  throw new Error('The AI client is not connected yet')
}
