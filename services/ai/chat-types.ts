/** Types for requests to the AI service and its responses. They follow the OpenAI format for chat completions. */

import type { ReflectReasoningEffort } from '#shared/models.ts'

/**
 * The user's access token for the AI service. If the work may take longer than the token is valid, pass a function
 * instead. The function is called before every attempt, and returns null if nobody is signed in.
 */
export type AccessToken = string | (() => string | null | Promise<string | null>)

export type AiProvider = 'tinfoil'

export type ChatContentPart =
  | { type: 'text'; text: string }
  /** `url` contains the image itself, as a "data:" URL. */
  | { type: 'image_url'; image_url: { url: string } }

export interface ChatToolCall {
  id: string
  type: 'function'
  /** `arguments` is JSON text written by the model, and may be invalid. */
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

/** A choice in a response. All fields are optional, because the AI service may leave them out. */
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
  /** Null if the response didn't contain the token counts. */
  usage: AiUsage | null
}

export interface AiRequestOptions {
  accessToken: AccessToken
  proxyUrl: string
  provider?: AiProvider
  /** The model to use if the request doesn't name one. */
  model?: string
  reasoning_effort?: ReflectReasoningEffort | null
  /** Milliseconds. The default is ten minutes. */
  timeout?: number
  /** If this is undefined, the environment variable CONFIDENTIAL_AI_CHAT_STREAMING_ENABLED decides. */
  streaming?: boolean
  signal?: AbortSignal
  onUsage?: (event: AiUsageEvent) => void
}
