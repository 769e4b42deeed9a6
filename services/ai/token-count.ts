/** Counts the tokens of texts, and shortens texts to a number of tokens. The same tokenizer is used for all models. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { countTokens, truncateToTokens } from './tokenizer.ts'

export function countTextTokens(text: string): number {
  return text ? countTokens(text) : 0
}

/**
 * Returns a number of tokens that the text certainly doesn't exceed. Counting tokens is slow, and a text never has more
 * tokens than bytes. So if this number is within a limit, there is no need to count.
 */
export const getTokenUpperBound = (text: string): number => Buffer.byteLength(text)

export function hasAtMostTokens(text: string, maximumTokens: number): boolean {
  return getTokenUpperBound(text) <= maximumTokens || countTextTokens(text) <= maximumTokens
}

/**
 * Returns the beginning of the text, with at most `maximumTokens` tokens. It never cuts a character in half. If the
 * text is shortened and already contained half an emoji, a replacement character takes its place.
 */
export function truncateTextTokens(text: string, maximumTokens: number): string {
  return getTokenUpperBound(text) <= maximumTokens ? text : truncateToTokens(text, maximumTokens)
}

const MAX_BLOCKING_MS = 10
let lastYieldAt = 0

/**
 * Call this after counting the tokens of a text and before counting the next one. Counting blocks the main process, so
 * this function regularly lets the process handle other events, such as requests from the window.
 */
export async function yieldToEventLoop(): Promise<void> {
  if (performance.now() - lastYieldAt <= MAX_BLOCKING_MS) return
  await nextTurn()
  lastYieldAt = performance.now()
}
