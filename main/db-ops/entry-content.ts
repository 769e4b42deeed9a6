/** What counts as text in an entry, and how much of it there is. */

import { areBlocksEmpty, contentToText, walkBlocks } from '#shared/entry-document.ts'

/** Whether nothing of it is worth keeping: no blocks, or only empty paragraphs. Any other block keeps the day. */
export function isContentEmpty(content: string | null): boolean {
  if (!content?.trim()) return true
  const blocks = parseBlocks(content)
  return !Array.isArray(blocks) || areBlocksEmpty(blocks)
}

/** Chinese and Japanese put no blanks between words, so each of their signs counts, with the punctuation around it. */
const WORD = /\p{P}*[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}]\p{P}*|[^\s\p{sc=Han}\p{sc=Hira}\p{sc=Kana}]+/gu

/** Counted as a reader would: a word that is half bold is one, and a line break ends it. */
export function countWords(content: string | null): number {
  if (!content) return 0
  const texts = [...walkBlocks(parseBlocks(content))].map((block) => contentToText(block.content))
  return texts.join(' ').match(WORD)?.length ?? 0
}

/** The parser's own message quotes what it could not read, and that is the journal. */
function parseBlocks(content: string): unknown {
  try {
    return JSON.parse(content)
  } catch {
    throw new Error('Entry content must be valid block JSON')
  }
}
