import type { ChatMessage, ChatTool } from './chat-types.ts'

export function countSerializedRequestTokens(value: unknown): number {
  return JSON.stringify(value).length
}

export function countChatRequestTokens({ messages, tools }: { messages: ChatMessage[]; tools?: ChatTool[] }): number {
  return countSerializedRequestTokens({ messages, ...(tools?.length && { tools }) })
}

/** Whether each of these questions can be asked about this input. */
export function fitsDecisionInput(_input: string, _questions: readonly unknown[]): boolean {
  return true
}
