/*
 * Compares token counts with those of gpt-tokenizer, then checks truncation using the tokenizer's
 * own counts. Both tests share the same texts.
 */
import o200k from 'gpt-tokenizer/encoding/o200k_base'
import { expect, test } from 'vitest'
import { countTokens, truncateToTokens } from './tokenizer.ts'

/**
 * The last text exceeds the 256 characters of a word piece, so it is counted in eight pieces.
 */
const TEXTS = [
  'We walked to the lake, and I’ve never seen 12,345 geese!\n\n  Then\tit rained.',
  'Donaudampfschifffahrtsgesellschaftskapitän, déjà vu, Übermut',
  '今天天气很好，我们去公园散步了。孩子们在湖边玩耍 הגשם ירד',
  '👨‍👩‍👧 and 🐈‍⬛, half \ud83d of one, <|endoftext|>, \u0000\u00a0\u2028',
  JSON.stringify(JSON.stringify({ name: 'Cello "lessons"', summary: null })),
  'a'.repeat(2000),
]

test.each(TEXTS)('counts the same number of tokens in %o as the package gpt-tokenizer', (text) => {
  // Without the empty set, gpt-tokenizer throws on `<|endoftext|>`.
  expect(countTokens(text)).toBe(o200k.countTokens(text, { disallowedSpecial: new Set() }))
})

test.each(TEXTS)('truncates %o without cutting a character in half', (text) => {
  const tokens = countTokens(text)
  for (const maximum of [0, 1, 5, 8, 13, tokens - 1]) {
    const truncated = truncateToTokens(text, maximum)
    // Shortened text has a replacement character for half an emoji, so compare with the
    // well-formed text.
    expect(text.toWellFormed().startsWith(truncated)).toBe(true)
    expect(countTokens(truncated)).toBeLessThanOrEqual(maximum)
  }
  expect(truncateToTokens(text, tokens)).toBe(text)
})
