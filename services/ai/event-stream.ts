import type { ChatCompletionResponse } from './chat-types.ts'

export interface ChatStreamCallbacks {
  onContentDelta?: (text: string) => void
  onReasoningDelta?: (text: string) => void
  /** Once for each tool call, as soon as its name is known; its arguments still follow. */
  onToolCallStart?: (call: { index: number; id: string; name: string }) => void
}

/** Reads a streamed answer to its end and answers the whole of it. */
export async function readOpenAiChatCompletionStream(_options: {
  response: Response
  requestId: string
  requestModel: string
  callbacks?: ChatStreamCallbacks
  requireDone?: boolean
}): Promise<ChatCompletionResponse> {
  throw new Error('The AI client is not connected yet')
}
