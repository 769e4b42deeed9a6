/** The text of a day, kept as the editor's blocks, as Markdown without its images. */

import { readBlocks } from '../entry-document.ts'
import { stripImageBlocks } from '../entry-images.ts'
import { writeMarkdown } from './write-markdown.ts'

/** Null for what is no list of blocks. */
export function blockJsonToMarkdown(text: string): string | null {
  const blocks = readBlocks(text)
  return blocks && writeMarkdown(stripImageBlocks(blocks)).trim()
}

/** Whether a text that could not be read was meant to be blocks. */
export function looksLikeBlockJson(text: string): boolean {
  return /^\s*\[/.test(text) && /"(type|content|children)"\s*:/.test(text)
}
