/** Converts the stored text of a day (the editor's blocks as JSON) to Markdown without images. */

import { contentToText, type EntryBlock, parseEntryBlocks, walkBlocks } from '../entry-document.ts'
import { stripImageBlocks } from '../entry-images.ts'
import { blocksToMarkdown } from './blocks-to-markdown.ts'

/** Returns null if the text isn't a list of blocks. */
export function blockJsonToMarkdown(text: string): string | null {
  const parsed = parseEntryBlocks(text)
  if (!parsed) return null
  const blocks = stripImageBlocks(parsed)
  try {
    return blocksToMarkdown(blocks).trim()
  } catch {
    // A block has a format that our editor never writes. Return the plain text instead, so that the other blocks can be
    // read.
    return extractTextFromBlocks(blocks).trim()
  }
}

function extractTextFromBlocks(blocks: EntryBlock[]): string {
  return Array.from(walkBlocks(blocks), ({ content }) => contentToText(content)).join('\n')
}

/** Returns whether a text that can't be parsed was probably meant to be a list of blocks. */
export function looksLikeBlockJson(text: string): boolean {
  const beginsLikeList = /^\s*\[/.test(text)
  const hasBlockProperty = /"(type|content|children)"\s*:/.test(text)
  return beginsLikeList && hasBlockProperty
}
