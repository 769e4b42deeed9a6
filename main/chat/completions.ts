/**
 * Sends chat requests to the AI service. Replies to the user are streamed. Titles and summaries are returned in one
 * piece.
 */

import { callChatCompletion } from '#services/ai/chat-completion.ts'
import { type ChatPostSettings, postChat } from '#services/ai/chat-post.ts'
import type {
  AiRequestOptions,
  ChatCompletionResponse,
  ChatMessage,
  ChatTool,
  ChatToolCall,
} from '#services/ai/chat-types.ts'
import { type ChatStreamCallbacks, readOpenAiChatCompletionStream } from '#services/ai/event-stream.ts'

interface ChatRequest extends ChatPostSettings, Pick<AiRequestOptions, 'onUsage'> {
  messages: ChatMessage[]
}

export interface ChatAnswer {
  content: string
  /** The model's reasoning. It must be sent back to the model together with the results of its tool calls. */
  reasoningContent?: string
  finishReason: string | null
  toolCalls: ChatToolCall[]
}

export async function streamAiChat(
  request: ChatRequest & { tools?: ChatTool[]; callbacks?: ChatStreamCallbacks },
): Promise<ChatAnswer> {
  const { messages, tools, callbacks, onUsage, model, ...settings } = request
  const startedAt = Date.now()
  const { response, requestId } = await postChat({
    base: { ...settings, model },
    request: {
      messages,
      ...(tools?.length && { tools }),
      ...(onUsage && { stream_options: { include_usage: true } }),
    },
    streaming: true,
  })
  const completion = await readOpenAiChatCompletionStream({ response, requestId, requestModel: model, callbacks })
  onUsage?.({ requestId, model, durationMs: Date.now() - startedAt, usage: completion.usage ?? null })
  return readFirstChoice(completion)
}

export async function completeAiChat(request: ChatRequest & { maxOutputTokens?: number }): Promise<ChatAnswer> {
  const { messages, maxOutputTokens, reasoningEffort, ...options } = request
  const body = { messages, stream: false, ...(maxOutputTokens && { max_tokens: maxOutputTokens }) }
  const settings = { ...options, reasoning_effort: reasoningEffort, streaming: false }
  return readFirstChoice(await callChatCompletion(body, settings))
}

function readFirstChoice({ choices = [] }: ChatCompletionResponse): ChatAnswer {
  const firstChoice = choices.find(({ index }) => index === 0) ?? choices[0]
  const { message = {}, finish_reason } = firstChoice ?? {}
  const reasoning = message.reasoning_content ?? message.reasoning
  return {
    content: message.content ?? '',
    ...(reasoning && { reasoningContent: reasoning }),
    finishReason: finish_reason ?? null,
    toolCalls: message.tool_calls ?? [],
  }
}
