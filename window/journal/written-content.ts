import { contentToText, type EntryBlock, walkBlocks } from '#shared/entry-document.ts'
import { stripImageBlocks } from '#shared/entry-images.ts'

/**
 * Whether the text contains more than images and empty paragraphs. An empty heading or list item counts, since the user
 * added it on purpose.
 */
export function hasWrittenContent(blocks: EntryBlock[]): boolean {
  for (const block of walkBlocks(stripImageBlocks(blocks))) {
    if (!isEmptyParagraph(block)) return true
  }
  return false
}

function isEmptyParagraph({ type, content }: EntryBlock): boolean {
  const isParagraph = typeof type !== 'string' || type === 'paragraph'
  return isParagraph && contentToText(content).trim() === ''
}
