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
