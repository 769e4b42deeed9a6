import { type EntryBlock, walkBlocks } from '#shared/entry-document.ts'
import { stripImageBlocks } from '#shared/entry-images.ts'

/** Whether there is more than images and empty paragraphs. An empty heading or list item was put there on purpose. */
export function hasWrittenContent(blocks: EntryBlock[]): boolean {
  for (const { type, content } of walkBlocks(stripImageBlocks(blocks))) {
    if ((typeof type === 'string' && type !== 'paragraph') || hasText(content)) return true
  }
  return false
}

/** The kit nests text: a link holds its own, and a table its cells. */
function hasText(content: unknown): boolean {
  if (typeof content === 'string') return content.trim() !== ''
  if (Array.isArray(content)) return content.some(hasText)
  if (typeof content !== 'object' || content === null) return false
  const { text, content: inner } = content as { text?: unknown; content?: unknown }
  return (typeof text === 'string' && hasText(text)) || hasText(inner)
}
