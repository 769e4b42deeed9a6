/** All budgets are counted by one tokenizer, whichever model a text goes to. A token is at least one byte, so most texts need no count. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import { countTokens, cutToTokens } from './tokenizer.ts'

export function countTextTokens(text: string): number {
  return text ? countTokens(text) : 0
}

export function hasAtMostTokens(text: string, maximumTokens: number): boolean {
  return Buffer.byteLength(text) <= maximumTokens || countTextTokens(text) <= maximumTokens
}

/**
 * The longest beginning of the text that has no more tokens than this and ends in no half of a character. Half an emoji in
 * the text becomes a replacement character: no tokens could say it.
 */
export function truncateTextTokens(text: string, maximumTokens: number): string {
  return Buffer.byteLength(text) <= maximumTokens ? text : cutToTokens(text, maximumTokens)
}

const LONGEST_HOLD_MS = 10
let heldSince = 0

/**
 * To be awaited between one count and the next. The main process serves the window, and many small counts hold it as long as
 * a large one.
 */
export async function yieldToEventLoop(): Promise<void> {
  if (performance.now() - heldSince <= LONGEST_HOLD_MS) return
  await nextTurn()
  heldSince = performance.now()
}
