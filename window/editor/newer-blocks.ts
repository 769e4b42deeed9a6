import { blockToNode } from '@blocknote/core'
import { type EntryBlock, textOf } from '#shared/entry-document.ts'
import { type JournalKitEditor, journalEditorSchema } from './schema.ts'

/**
 * A day written with a newer version can hold kinds of blocks, links or styles that the editor refuses, and with them the
 * whole day. Blocks with such things are shown as their plain text. What is shown this way must never be saved.
 */
export function withoutNewerBlocks(blocks: EntryBlock[], schema: JournalKitEditor['pmSchema']): EntryBlock[] {
  return blocks.map((block) => {
    const children = withoutNewerBlocks(block.children ?? [], schema)
    const own = { ...block, children: [] }
    try {
      blockToNode(own as Parameters<typeof blockToNode>[0], schema, journalEditorSchema.styleSchema)
      return { ...block, children }
    } catch {
      return { id: block.id, type: 'paragraph', content: textOf(block.content), children }
    }
  })
}
