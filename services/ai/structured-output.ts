import type { z } from 'zod'
import type { AiRequestOptions, ChatMessage, ChatTool, ChatToolCall } from './chat-types.ts'

/** Asks for one JSON object of the given form. `validate` may refuse it by throwing, and it is asked for once more. */
export async function generateObject<Schema extends z.ZodType>(
  _messages: ChatMessage[],
  _outputSchema: Schema,
  _schemaName: string,
  _options: AiRequestOptions,
  _validate?: (value: z.output<Schema>) => void,
): Promise<z.output<Schema>> {
  throw new Error('The AI client is not connected yet')
}

export interface ToolCallResult {
  content: string
  reasoningContent?: string
  finishReason?: string | null
  toolCalls: ChatToolCall[]
}

/** Offers tools, and answers which of them the model wants to use. `validate` may refuse them by throwing. */
export async function generateToolCall(_call: {
  messages: ChatMessage[]
  tools: ChatTool[]
  llm: AiRequestOptions
  validate?: (result: { toolCalls: ChatToolCall[] }) => void
}): Promise<ToolCallResult> {
  throw new Error('The AI client is not connected yet')
}
