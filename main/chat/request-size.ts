/**
 * How much of its budget a request takes. Counting a full one takes some 40 ms, and a text without known words many times
 * that. The main process serves the window, so it counts in pieces and looks after everything else in between.
 */

import type { ChatMessage, ChatTool } from '#services/ai/chat-types.ts'
import { countTextTokens, yieldToEventLoop } from '#services/ai/token-count.ts'

interface Request {
  messages: ChatMessage[]
  tools?: ChatTool[]
}

/** A token is at least one byte, so most requests need no count. */
export async function fits(request: Request, limit: number): Promise<boolean> {
  return Buffer.byteLength(serialize(request)) <= limit || (await countRequestTokens(request, limit)) <= limit
}

/** Once there are more than `limit`, nobody wants to know how many, and the count ends. */
export const countRequestTokens = (request: Request, limit: number) => countTokens(serialize(request), limit)

/** In the form in which the models are sent it. */
const serialize = ({ messages, tools }: Request) => JSON.stringify({ messages, ...(tools?.length && { tools }) })

export async function countTokens(text: string, limit: number): Promise<number> {
  let tokens = 0
  for (let start = 0; start < text.length && tokens <= limit; ) {
    await yieldToEventLoop()
    const end = endOfPiece(text, start)
    tokens += countTextTokens(text.slice(start, end))
    start = end
  }
  return tokens
}

const PIECE_LENGTH = 8192

/** No token goes on over a space, so that pieces have as many as the whole. */
function endOfPiece(text: string, start: number): number {
  const end = start + PIECE_LENGTH
  if (end >= text.length) return text.length
  const space = text.lastIndexOf(' ', end)
  return space > start ? space : end
}
