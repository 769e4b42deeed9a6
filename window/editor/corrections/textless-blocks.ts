import { createExtension } from '@blocknote/core'
import { Plugin } from '@tiptap/pm/state'
import type { JournalBlockNoteEditor } from '../schema.ts'

// Inserts blocks that contain no text: images and dividers. BlockNote's `updateBlock` breaks the undo history when it
// turns an empty paragraph into such a block: neither this change nor any earlier one can be undone.

type NewBlock = Parameters<JournalBlockNoteEditor['insertBlocks']>[0][number]

/** Inserts the blocks after the block with the cursor, or in place of that block if it is empty. */
export function insertTextlessBlocks(editor: JournalBlockNoteEditor, blocks: NewBlock[]) {
  return editor.transact(() => {
    const { block: cursorBlock } = editor.getTextCursorPosition()
    const { content, children } = cursorBlock
    const isReplacement = Array.isArray(content) && content.length === 0 && children.length === 0
    const insertedBlocks = isReplacement
      ? editor.replaceBlocks([cursorBlock], blocks).insertedBlocks
      : editor.insertBlocks(blocks, cursorBlock, 'after')
    const ids = insertedBlocks.map(({ id }) => id)
    const lastId = ids.at(-1)
    if (isReplacement && lastId) moveCursorAfterBlock(editor, lastId)
    return { ids, isReplacement }
  })
}

/** If the cursor is in a block without text, moves it to the text after that block. */
export function moveCursorToText(editor: JournalBlockNoteEditor): void {
  const { block } = editor.getTextCursorPosition()
  const hasNoText = block.content === undefined
  if (hasNoText) moveCursorAfterBlock(editor, block.id)
}

/** Moves the cursor into the text after this block, and adds a paragraph if there is none. */
export function moveCursorAfterBlock(editor: JournalBlockNoteEditor, blockId: string): void {
  editor.setTextCursorPosition(blockId)
  const { nextBlock } = editor.getTextCursorPosition()
  const isText = Array.isArray(nextBlock?.content)
  const target = isText ? nextBlock : insertParagraphAfter(editor, blockId)
  if (target) editor.setTextCursorPosition(target, 'start')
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
    const target = isEmptyParagraph ? nextBlock : insertParagraphAfter(editor, blockId)
    if (target) editor.setTextCursorPosition(target, 'start')
    transaction.scrollIntoView()
  })
}

function insertParagraphAfter(editor: JournalBlockNoteEditor, blockId: string) {
  const [paragraph] = editor.insertBlocks([{ type: 'paragraph' }], blockId, 'after')
  return paragraph
}

/**
 * Turns three typed hyphens into a divider. BlockNote's own rule for this breaks the undo history, so it is disabled
 * (see `replacedDividerRule`).
 */
export const DividerRuleExtension = createExtension(({ editor }) => ({
  key: 'divider-rule',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        handleTextInput({ state }, position, _to, text) {
          const { parent, parentOffset } = state.selection.$from
          const isThirdHyphen = text === '-' && parent.textContent === '--' && parentOffset === 2
          if (!isThirdHyphen) return false
          const isInTable = !Array.isArray(editor.getTextCursorPosition().block.content)
          if (isInTable) return false
          editor.transact((transaction) => {
            transaction.delete(position - 2, position) // the first two hyphens
            insertTextlessBlocks(editor, [{ type: 'divider' }])
          })
          return true
        },
      },
    }),
  ],
}))

export const replacedDividerRule = 'divider-block-shortcuts'
