/** The text of an entry, as far as code outside the editor looks into it: a tree of blocks. */
export interface EntryBlock {
  id?: string
  type?: string
  props?: Record<string, unknown>
  content?: unknown
  children?: EntryBlock[]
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

interface InlineContent {
  text?: unknown
  /** Of a link or a table cell. */
  content?: unknown
  /** Of a table. */
  rows?: { cells: unknown[] }[]
}

/** The words in a block's `content`, without those of its children. */
export function textOf(content: unknown): string {
  if (typeof content === 'string') return content
  if (Array.isArray(content)) return content.map(textOf).join('')
  if (typeof content !== 'object' || content === null) return ''
  const { text, content: inner, rows } = content as InlineContent
  if (rows) return rows.flatMap(({ cells }) => cells.map(textOf)).join(' ')
  return typeof text === 'string' ? text : textOf(inner)
}
