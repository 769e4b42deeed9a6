/** A block of the editor. The text of an entry is a tree of such blocks. Only the editor knows their other fields. */
export interface EntryBlock {
  id?: string
  type?: string
  props?: Record<string, unknown>
  content?: unknown
  children?: EntryBlock[]
}

/**
 * Returns the blocks of a stored entry, an empty list for an empty entry, or null if the text isn't a list of blocks.
 */
export function parseEntryBlocks(content: string | null): EntryBlock[] | null {
  if (!content) return []
  try {
    const blocks: unknown = JSON.parse(content)
    return Array.isArray(blocks) ? blocks : null
  } catch {
    return null
  }
}

/** Yields all blocks in the order of the page: first a block, then its children. Skips values that aren't blocks. */
export function* walkBlocks(blocks: unknown): Generator<EntryBlock> {
  if (!Array.isArray(blocks)) return
  for (const block of blocks) {
    if (typeof block !== 'object' || block === null) continue
    yield block
    yield* walkBlocks(block.children)
  }
}

/** Returns whether there are only empty paragraphs. All other blocks count as content, even without text. */
export const areBlocksEmpty = (blocks: (EntryBlock | null)[]): boolean => blocks.every(isBlockEmpty)

function isBlockEmpty(block: EntryBlock | null): boolean {
  if (!block) return true
  if (block.type !== 'paragraph') return false
  const { content, children } = block
  const hasText = (Array.isArray(content) || typeof content === 'string') && content.length > 0
  const hasChildrenWithContent = Array.isArray(children) && !children.every(isBlockEmpty)
  return !hasText && !hasChildrenWithContent
}

interface InlineContent {
  text?: unknown
  /** The content of a link or of a table cell. */
  content?: unknown
  rows?: { cells: unknown[] }[]
}

/** Returns the text of a block's `content`, without the text of its child blocks. */
export function contentToText(content: unknown): string {
  if (typeof content === 'string') return content
  if (Array.isArray(content)) return content.map(contentToText).join('')
  if (typeof content !== 'object' || content === null) return ''
  const { text, content: innerContent, rows } = content as InlineContent
  if (rows) return rows.flatMap(({ cells }) => cells.map(contentToText)).join(' ')
  return typeof text === 'string' ? text : contentToText(innerContent)
}
