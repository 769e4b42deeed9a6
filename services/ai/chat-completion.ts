import type { AiRequestOptions, ChatCompletionRequest, ChatCompletionResponse } from './chat-types.ts'

/** One answer, whether it came in one piece or as a stream. */
export async function callChatCompletion(
  _request: ChatCompletionRequest,
  _options: AiRequestOptions,
): Promise<ChatCompletionResponse> {
  throw new Error('The AI client is not connected yet')
}
