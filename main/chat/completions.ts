/** What a conversation asks the models: an answer that is shown while it grows, and short ones in one piece. */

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

interface Question extends ChatPostSettings, Pick<AiRequestOptions, 'onUsage'> {
  messages: ChatMessage[]
}

export interface ChatAnswer {
  content: string
  /** What the model thought, which it wants to see again together with the results of its tools. */
  reasoningContent?: string
  finishReason: string | null
  toolCalls: ChatToolCall[]
}

export async function streamAiChat(
  question: Question & { tools?: ChatTool[]; callbacks?: ChatStreamCallbacks },
): Promise<ChatAnswer> {
  const { messages, tools, callbacks, onUsage, model, ...settings } = question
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

export async function completeAiChat(question: Question & { maxOutputTokens?: number }): Promise<ChatAnswer> {
  const { messages, maxOutputTokens, reasoningEffort, ...options } = question
  const request = { messages, stream: false, ...(maxOutputTokens && { max_tokens: maxOutputTokens }) }
  return readFirstChoice(
    await callChatCompletion(request, { ...options, reasoning_effort: reasoningEffort, streaming: false }),
  )
}

function readFirstChoice({ choices = [] }: ChatCompletionResponse): ChatAnswer {
  const { message = {}, finish_reason } = choices.find(({ index }) => index === 0) ?? choices[0] ?? {}
  const thought = message.reasoning_content ?? message.reasoning
  return {
    content: message.content ?? '',
    ...(thought && { reasoningContent: thought }),
    finishReason: finish_reason ?? null,
    toolCalls: message.tool_calls ?? [],
  }
}
