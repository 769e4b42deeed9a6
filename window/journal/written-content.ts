import { type EntryBlock, textOf, walkBlocks } from '#shared/entry-document.ts'
import { stripImageBlocks } from '#shared/entry-images.ts'

/** Whether there is more than images and empty paragraphs. An empty heading or list item was put there on purpose. */
export function hasWrittenContent(blocks: EntryBlock[]): boolean {
  for (const { type, content } of walkBlocks(stripImageBlocks(blocks))) {
    if ((typeof type === 'string' && type !== 'paragraph') || textOf(content).trim() !== '') return true
  }
  return false
}
