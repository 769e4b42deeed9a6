import { createExtension } from '@blocknote/core'
import { Plugin } from '@tiptap/pm/state'
import type { JournalBlockNoteEditor } from '../schema.ts'

// Inserts blocks that contain no text: images and dividers. BlockNote's `updateBlock` breaks the undo history when it
// turns an empty paragraph into such a block: neither this change nor any earlier one can be undone.

type NewBlock = Parameters<JournalBlockNoteEditor['insertBlocks']>[0][number]

/**
 * Inserts the blocks at the cursor. They replace the block with the cursor if that is empty, and otherwise follow it.
 */
export function insertTextlessBlocks(editor: JournalBlockNoteEditor, blocks: NewBlock[]) {
  return editor.transact(() => {
    const { block } = editor.getTextCursorPosition()
    const isReplacement = Array.isArray(block.content) && block.content.length === 0 && block.children.length === 0
    const inserted = isReplacement
      ? editor.replaceBlocks([block], blocks).insertedBlocks
      : editor.insertBlocks(blocks, block, 'after')
    const ids = inserted.map(({ id }) => id)
    const last = ids.at(-1)
    if (isReplacement && last) moveCursorAfter(editor, last)
    return { ids, isReplacement }
  })
}

/** If the cursor is in a block without text, moves it to the text after that block. */
export function moveCursorToText(editor: JournalBlockNoteEditor): void {
  const { block } = editor.getTextCursorPosition()
  if (block.content === undefined) moveCursorAfter(editor, block.id)
}

/** Moves the cursor into the text after this block, and adds a paragraph if there is none. */
export function moveCursorAfter(editor: JournalBlockNoteEditor, blockId: string): void {
  editor.setTextCursorPosition(blockId)
  const { nextBlock } = editor.getTextCursorPosition()
  const next = Array.isArray(nextBlock?.content)
    ? nextBlock
    : editor.insertBlocks([{ type: 'paragraph' }], blockId, 'after')[0]
  if (next) editor.setTextCursorPosition(next, 'start')
}

/**
 * Moves the cursor into an empty paragraph after this block, and adds one if there is none. Text that follows isn't
 * changed.
 */
export function startParagraphAfter(editor: JournalBlockNoteEditor, blockId: string): void {
  editor.transact((transaction) => {
    editor.setTextCursorPosition(blockId)
    const { nextBlock } = editor.getTextCursorPosition()
    const isEmptyParagraph = nextBlock?.type === 'paragraph' && nextBlock.content.length === 0
    const next = isEmptyParagraph ? nextBlock : editor.insertBlocks([{ type: 'paragraph' }], blockId, 'after')[0]
    if (next) editor.setTextCursorPosition(next, 'start')
    transaction.scrollIntoView()
  })
}

/**
 * Turns three typed hyphens into a divider. Replaces BlockNote's own rule, `replacedDividerRule`, which breaks the undo
 * history.
 */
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
          editor.transact((transaction) => {
            transaction.delete(from - 2, from)
            insertTextlessBlocks(editor, [{ type: 'divider' }])
          })
          return true
        },
      },
    }),
  ],
}))

export const replacedDividerRule = 'divider-block-shortcuts'
