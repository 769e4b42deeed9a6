import { createExtension } from '@blocknote/core'
import { Plugin } from '@tiptap/pm/state'
import type { JournalKitEditor } from '../schema.ts'

// Images and dividers hold no text. The editor kit's `updateBlock` can't be undone when it turns an empty paragraph into
// one, and no earlier change after that, so they are placed here.

type NewBlock = Parameters<JournalKitEditor['insertBlocks']>[0][number]

/** Puts the blocks where the cursor is: in place of its block when nothing is in that, otherwise after it. */
export function placeTextlessBlocks(editor: JournalKitEditor, blocks: NewBlock[]) {
  return editor.transact(() => {
    const { block } = editor.getTextCursorPosition()
    const isReplacement = Array.isArray(block.content) && block.content.length === 0 && block.children.length === 0
    const placed = isReplacement
      ? editor.replaceBlocks([block], blocks).insertedBlocks
      : editor.insertBlocks(blocks, block, 'after')
    const ids = placed.map(({ id }) => id)
    const last = ids.at(-1)
    if (isReplacement && last) writeOnAfter(editor, last)
    return { ids, isReplacement }
  })
}

/** Moves the cursor on to text when it stands in a block that holds none. */
export function leaveTextlessBlock(editor: JournalKitEditor): void {
  const { block } = editor.getTextCursorPosition()
  if (block.content === undefined) writeOnAfter(editor, block.id)
}

export function writeOnAfter(editor: JournalKitEditor, blockId: string): void {
  editor.setTextCursorPosition(blockId)
  const { nextBlock } = editor.getTextCursorPosition()
  const next = Array.isArray(nextBlock?.content)
    ? nextBlock
    : editor.insertBlocks([{ type: 'paragraph' }], blockId, 'after')[0]
  if (next) editor.setTextCursorPosition(next, 'start')
}

/** Behind a block that holds no text itself, without touching the words that follow. */
export function writeInNewParagraph(editor: JournalKitEditor, blockId: string): void {
  editor.transact((step) => {
    editor.setTextCursorPosition(blockId)
    const { nextBlock } = editor.getTextCursorPosition()
    const isFree = nextBlock?.type === 'paragraph' && nextBlock.content.length === 0
    const next = isFree ? nextBlock : editor.insertBlocks([{ type: 'paragraph' }], blockId, 'after')[0]
    if (next) editor.setTextCursorPosition(next, 'start')
    step.scrollIntoView()
  })
}

/** Three hyphens make a divider. Takes the place of the editor kit's rule, `replacedDividerRule`. */
export const DividerRuleExtension = createExtension(({ editor }) => ({
  key: 'divider-rule',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        handleTextInput({ state }, from, _to, text) {
          const { parent, parentOffset } = state.selection.$from
          if (text !== '-' || parent.textContent !== '--' || parentOffset !== 2) return false
          const isInTable = !Array.isArray(editor.getTextCursorPosition().block.content)
          if (isInTable) return false
          editor.transact((step) => {
            step.delete(from - 2, from)
            placeTextlessBlocks(editor, [{ type: 'divider' }])
          })
          return true
        },
      },
    }),
  ],
}))

export const replacedDividerRule = 'divider-block-shortcuts'
