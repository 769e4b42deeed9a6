/**
 * How much of its budget a request takes. Counting a full one holds the main process for up to 45 ms, and whoever types waits
 * for it. So each count has a turn of the event loop to itself, however many conversations count at once, and it ends where
 * the answer is known.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { ChatMessage, ChatTool } from '#services/ai/chat-types.ts'
import { countTokensUpTo } from '#services/ai/token-count.ts'

export interface ChatRequest {
  messages: ChatMessage[]
  tools?: ChatTool[]
}

/** In the form in which the models are sent it. */
export const serializeRequest = ({ messages, tools }: ChatRequest) =>
  JSON.stringify({ messages, ...(tools?.length && { tools }) })

/** A token is at least one byte, so most requests need no count. */
export async function fits(request: ChatRequest, limit: number): Promise<boolean> {
  const text = serializeRequest(request)
  return Buffer.byteLength(text) <= limit || (await countTokens(text, limit)) <= limit
}

let counting: Promise<unknown> = Promise.resolve()

/** Infinity when there are more than `limit`. */
export function countTokens(text: string, limit: number): Promise<number> {
  const counted = counting.then(async () => {
    const tokens = countTokensUpTo(text, limit)
    // What follows may count as well: a request is measured once more when it is sent.
    await nextTurn()
    return tokens
  })
  counting = counted.catch(() => {})
  return counted
}
