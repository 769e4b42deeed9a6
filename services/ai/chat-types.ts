/** Requests and answers of the AI service, in the common form of chat completions. */

import type { ReflectReasoningEffort } from '#shared/models.ts'

/**
 * Who asks. Work that may outlast a token gives the function, which is asked before every attempt; null means that nobody is
 * signed in any more.
 */
export type AccessToken = string | (() => string | null | Promise<string | null>)

/** Who answers. There is one service so far. */
export type AiProvider = 'tinfoil'

export type ChatContentPart =
  | { type: 'text'; text: string }
  /** The image itself, as a "data:" address. */
  | { type: 'image_url'; image_url: { url: string } }

export interface ChatToolCall {
  id: string
  type: 'function'
  /** `arguments` is JSON as the model wrote it, which may be none. */
  function: { name: string; arguments: string }
}

export interface AssistantMessage {
  role: 'assistant'
  content: string | null
  reasoning_content?: string
  tool_calls?: ChatToolCall[]
}

export type ChatMessage =
  | { role: 'system' | 'user'; content: string | ChatContentPart[] }
  | AssistantMessage
  | { role: 'tool'; tool_call_id: string; content: string }

export interface ChatTool {
  type: 'function'
  function: { name: string; description?: string; parameters: Record<string, unknown>; strict?: boolean }
}

export interface ChatCompletionRequest {
  model?: string
  messages: ChatMessage[]
  tools?: ChatTool[]
  response_format?: {
    type: 'json_schema'
    json_schema: { name: string; schema: Record<string, unknown>; strict: true }
  }
  reasoning_effort?: ReflectReasoningEffort | null
  max_tokens?: number
  stream?: boolean
  stream_options?: { include_usage: boolean }
}

export interface AiUsage {
  prompt_tokens: number
  completion_tokens: number
  total_tokens: number
  prompt_tokens_details?: { cached_tokens: number }
}

/** An answer comes from outside: of a choice only what the reader checked is certain. */
export interface ChatCompletionChoice {
  index?: number
  message?: {
    role?: string
    content?: string | null
    refusal?: string | null
    reasoning_content?: string | null
    reasoning?: string | null
    tool_calls?: ChatToolCall[] | null
  }
  finish_reason?: string | null
}

export interface ChatCompletionResponse {
  id?: string
  object?: string
  created?: number
  model?: string
  choices?: ChatCompletionChoice[]
  usage?: AiUsage
}

export interface AiUsageEvent {
  requestId: string
  model: string
  durationMs: number
  /** Null when the service didn't say. */
  usage: AiUsage | null
}

export interface AiRequestOptions {
  accessToken: AccessToken
  proxyUrl: string
  provider?: AiProvider
  /** Where the request itself names none. */
  model?: string
  reasoning_effort?: ReflectReasoningEffort | null
  /** Milliseconds; ten minutes when absent. */
  timeout?: number
  /** Left open, CONFIDENTIAL_AI_CHAT_STREAMING_ENABLED decides. */
  streaming?: boolean
  signal?: AbortSignal
  onUsage?: (event: AiUsageEvent) => void
}
