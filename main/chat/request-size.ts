/**
 * Counts the tokens of a request to a model. For a large request this takes about 40 ms, and many times longer if the
 * text doesn't consist of normal words. The text is counted in chunks, so that the main process can handle other events
 * in between.
 */

import type { ChatMessage, ChatTool } from '#services/ai/chat-types.ts'
import { countTextTokens, yieldToEventLoop } from '#services/ai/token-count.ts'

interface ModelRequest {
  messages: ChatMessage[]
  tools?: ChatTool[]
}

/**
 * Returns whether the request has at most `limit` tokens. Each token has at least one byte, so a request with fewer
 * bytes than `limit` doesn't have to be counted.
 */
export async function fitsTokenLimit(request: ModelRequest, limit: number): Promise<boolean> {
  const byteCount = Buffer.byteLength(serializeRequest(request))
  return byteCount <= limit || (await countRequestTokens(request, limit)) <= limit
}

export const countRequestTokens = (request: ModelRequest, limit: number) =>
  countTokensUpTo(serializeRequest(request), limit)

/** Returns the request as JSON, which is how it is sent to the model. */
const serializeRequest = ({ messages, tools }: ModelRequest) =>
  JSON.stringify({ messages, ...(tools?.length && { tools }) })

/** Counts the tokens of the text. Stops as soon as there are more than `limit`, so a higher result isn't exact. */
export async function countTokensUpTo(text: string, limit: number): Promise<number> {
  let tokens = 0
  let start = 0
  while (start < text.length && tokens <= limit) {
    await yieldToEventLoop()
    const end = findChunkEnd(text, start)
    tokens += countTextTokens(text.slice(start, end))
    start = end
  }
  return tokens
}

const MAX_CHUNK_LENGTH = 8192

/**
 * Ends the chunk before a space if possible. A token never continues across a space, so the chunks have as many tokens
 * as the whole text.
 */
function findChunkEnd(text: string, start: number): number {
  const end = start + MAX_CHUNK_LENGTH
  if (end >= text.length) return text.length
  const lastSpace = text.lastIndexOf(' ', end)
  return lastSpace > start ? lastSpace : end
}
