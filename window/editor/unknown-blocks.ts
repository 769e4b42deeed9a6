import { blockToNode } from '@blocknote/core'
import { contentToText, type EntryBlock } from '#shared/entry-document.ts'
import { type JournalBlockNoteEditor, journalEditorSchema } from './schema.ts'

/**
 * Turns blocks that this version can't show into paragraphs with the same plain text. A newer version may have added
 * blocks, links or styles that this editor doesn't know, and BlockNote would refuse the whole document. Never save the
 * result, since the original blocks would be lost.
 */
export function replaceUnknownBlocks(blocks: EntryBlock[], schema: JournalBlockNoteEditor['pmSchema']): EntryBlock[] {
  return blocks.map((block) => {
    const children = replaceUnknownBlocks(block.children ?? [], schema)
    if (isKnownBlock(block, schema)) return { ...block, children }
    return { id: block.id, type: 'paragraph', content: contentToText(block.content), children }
  })
}

function isKnownBlock(block: EntryBlock, schema: JournalBlockNoteEditor['pmSchema']): boolean {
  const withoutChildren = { ...block, children: [] }
  try {
    blockToNode(withoutChildren as Parameters<typeof blockToNode>[0], schema, journalEditorSchema.styleSchema)
    return true
  } catch {
    return false
  }
}
