/** The text of a day, kept as the editor's blocks, as Markdown without its images. */

import { contentToText, parseEntryBlocks, walkBlocks } from '../entry-document.ts'
import { stripImageBlocks } from '../entry-images.ts'
import { writeMarkdown } from './write-markdown.ts'

/** Null for what is no list of blocks. */
export function blockJsonToMarkdown(text: string): string | null {
  const parsed = parseEntryBlocks(text)
  if (!parsed) return null
  const blocks = stripImageBlocks(parsed)
  try {
    return writeMarkdown(blocks).trim()
  } catch {
    // One has a form that our editor never writes. It must not keep the text of all others from being read.
    return Array.from(walkBlocks(blocks), ({ content }) => contentToText(content))
      .join('\n')
      .trim()
  }
}

/** Whether a text that could not be read was meant to be blocks. */
export function looksLikeBlockJson(text: string): boolean {
  return /^\s*\[/.test(text) && /"(type|content|children)"\s*:/.test(text)
}
