/** The text of an entry, as far as code outside the editor looks into it: a tree of blocks. */
export interface EntryBlock {
  id?: string
  type?: string
  props?: Record<string, unknown>
  content?: unknown
  children?: EntryBlock[]
}

/** The blocks of a stored text, none for an empty day. Null when it can't be read. */
export function parseEntryBlocks(content: string | null): EntryBlock[] | null {
  if (!content) return []
  try {
    const blocks: unknown = JSON.parse(content)
    return Array.isArray(blocks) ? blocks : null
  } catch {
    return null
  }
}

/** Each block before its children, which is the order of the page. What is no block is passed over. */
export function* walkBlocks(blocks: unknown): Generator<EntryBlock> {
  if (!Array.isArray(blocks)) return
  for (const block of blocks) {
    if (typeof block !== 'object' || block === null) continue
    yield block
    yield* walkBlocks(block.children)
  }
}

/** Whether there is nothing but empty paragraphs. Any other block is worth keeping. */
export const areBlocksEmpty = (blocks: (EntryBlock | null)[]): boolean => blocks.every(isBlockEmpty)

function isBlockEmpty(block: EntryBlock | null): boolean {
  if (!block) return true
  if (block.type !== 'paragraph') return false
  const { content, children } = block
  if ((Array.isArray(content) || typeof content === 'string') && content.length > 0) return false
  return !Array.isArray(children) || children.every(isBlockEmpty)
}

interface InlineContent {
  text?: unknown
  /** Of a link or a table cell. */
  content?: unknown
  /** Of a table. */
  rows?: { cells: unknown[] }[]
}

/** The words in a block's `content`, without those of its children. */
export function contentToText(content: unknown): string {
  if (typeof content === 'string') return content
  if (Array.isArray(content)) return content.map(contentToText).join('')
  if (typeof content !== 'object' || content === null) return ''
  const { text, content: inner, rows } = content as InlineContent
  if (rows) return rows.flatMap(({ cells }) => cells.map(contentToText)).join(' ')
  return typeof text === 'string' ? text : contentToText(inner)
}
