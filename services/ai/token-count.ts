/** All budgets are counted by one tokenizer, whichever model a text goes to. */

import { createRequire } from 'node:module'
import type o200k from 'gpt-tokenizer/encoding/o200k_base'

type Tokenizer = typeof o200k

const require = createRequire(import.meta.url)
/** What looks like a marker of the model's own is a text like any other. */
const AS_TEXT = { disallowedSpecial: new Set<string>() }

let loaded: Tokenizer | undefined

/** It takes a fifth of a second and some 60 MB, so it is loaded when the first text is too long to be let through uncounted. */
function tokenizer(): Tokenizer {
  loaded ??= require('gpt-tokenizer/encoding/o200k_base') as Tokenizer
  return loaded
}

export function countTextTokens(text: string): number {
  return text ? tokenizer().countTokens(text, AS_TEXT) : 0
}

/** A token is at least one byte, so most texts need no count. */
export function hasAtMostTokens(text: string, maximumTokens: number): boolean {
  return Buffer.byteLength(text) <= maximumTokens || countTextTokens(text) <= maximumTokens
}

/**
 * The longest beginning of the text that has no more tokens than this and ends in no half of a character. Half an emoji in
 * the text becomes a replacement character: no tokens could say it.
 */
export function truncateTextTokens(text: string, maximumTokens: number): string {
  if (Buffer.byteLength(text) <= maximumTokens) return text
  const tokens: number[] = []
  const wellFormed = text.toWellFormed()
  for (const next of tokenizer().encodeGenerator(wellFormed, AS_TEXT)) {
    for (const token of next) tokens.push(token)
    if (tokens.length > maximumTokens) break
  }
  if (tokens.length <= maximumTokens) return text
  for (let kept = Math.max(0, Math.floor(maximumTokens)); kept > 0; kept -= 1) {
    const beginning = tokenizer().decode(tokens.slice(0, kept))
    if (wellFormed.startsWith(beginning)) return beginning
  }
  return ''
}
