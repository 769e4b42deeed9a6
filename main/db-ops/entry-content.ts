/** Counts the words of an entry, and tells whether it is empty. */

import { areBlocksEmpty, contentToText, walkBlocks } from '#shared/entry-document.ts'

/** Returns whether an entry has no blocks, or only empty paragraphs. Any other block counts as content. */
export function isContentEmpty(content: string | null): boolean {
  if (!content?.trim()) return true
  const blocks = parseBlocks(content)
  return !Array.isArray(blocks) || areBlocksEmpty(blocks)
}

const CHINESE_OR_JAPANESE = String.raw`\p{sc=Han}\p{sc=Hira}\p{sc=Kana}`

/**
 * Chinese and Japanese have no spaces between words. Each character counts as a word, together with the punctuation
 * around it.
 */
const WORD = new RegExp(String.raw`\p{P}*[${CHINESE_OR_JAPANESE}]\p{P}*|[^\s${CHINESE_OR_JAPANESE}]+`, 'gu')

/** Counts words as a reader would: a word that is only partly bold counts once, and a line break ends a word. */
export function countWords(content: string | null): number {
  if (!content) return 0
  const texts = [...walkBlocks(parseBlocks(content))].map((block) => contentToText(block.content))
  return texts.join(' ').match(WORD)?.length ?? 0
}

/** Throws an error with a fixed text, because the parser's own message would quote the journal. */
function parseBlocks(content: string): unknown {
  try {
    return JSON.parse(content)
  } catch {
    throw new Error('Entry content must be valid block JSON')
  }
}
