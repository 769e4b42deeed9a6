/**
 * Changes how BlockNote treats images and dividers, which can't contain the cursor:
 *
 * - Text that is typed while an image or divider is selected starts a new paragraph below it. BlockNote would ignore
 *   the text.
 * - A click below an image at the end of the text starts a new paragraph there. BlockNote would put the cursor above
 *   the image.
 * - An image or table that is pasted into text becomes a block of its own. BlockNote would nest it in the paragraph.
 * - Selected images and dividers are highlighted. The browser would highlight only text.
 */

import { createExtension } from '@blocknote/core'
import type { Node } from '@tiptap/pm/model'
import { NodeSelection, Plugin, type Selection } from '@tiptap/pm/state'
import { Decoration, DecorationSet, type EditorView } from '@tiptap/pm/view'
import type { JournalBlockNoteEditor } from '../schema.ts'
import { startParagraphAfter } from './textless-blocks.ts'

/**
 * Handles keys, clicks and pasting where images or dividers are involved. BlockNote's own extension for the keys is
 * disabled (see `replacedSelectionKeys`).
 */
export const TextlessSelectionExtension = createExtension(({ editor }) => {
  const journalEditor = editor as unknown as JournalBlockNoteEditor
  return {
    key: 'textless-selection',
    prosemirrorPlugins: [
      preventScrollOnClick(),
      new Plugin({
        props: {
          handleKeyDown: ({ state }, event) =>
            state.selection instanceof NodeSelection && startParagraphOnTyping(journalEditor, event),
          handleDOMEvents: {
            mousedown: (view, event) => startParagraphOnClickBelow(journalEditor, view, event),
          },
          handlePaste({ state: { selection } }, _event, slice) {
            const { parent } = selection.$from
            const isCursorInText = selection.empty && parent.isTextblock && parent.childCount > 0
            if (isCursorInText && startsWithAtomOrTable(slice.content.firstChild)) {
              startParagraphAfterCursor(journalEditor)
            }
            return false // BlockNote pastes the content
          },
          decorations: ({ doc, selection }) =>
            selection instanceof NodeSelection ? null : highlightTextlessBlocks(doc, selection),
        },
      }),
    ],
  }
})

export const replacedSelectionKeys = 'nodeSelectionKeyboard'

/**
 * Prevents scrolling after a click on an image, which is already visible. If it is higher than the window, scrolling
 * would move its toolbar out of view.
 */
function preventScrollOnClick(): Plugin<boolean> {
  return new Plugin<boolean>({
    // Whether a click made the selection.
    state: { init: () => false, apply: (transaction) => transaction.getMeta('pointer') === true },
    props: {
      handleScrollToSelection({ state }) {
        const wasSelectedByClick = this.getState(state) === true
        const shouldNotScroll = wasSelectedByClick && state.selection instanceof NodeSelection
        return shouldNotScroll
      },
    },
  })
}

/**
 * Starts a paragraph after the selected block if the user presses Enter or a key that types text. Returns true only for
 * Enter, because the browser still has to insert typed text.
 */
function startParagraphOnTyping(editor: JournalBlockNoteEditor, event: KeyboardEvent): boolean {
  if (event.ctrlKey || event.metaKey) return false
  // `event.key` is "Process" while an input method is used, and "Dead" for an accent key.
  const typesText = event.key.length === 1 || event.key === 'Process' || event.key === 'Dead'
  if (!typesText && event.key !== 'Enter') return false
  startParagraphAfterCursor(editor)
  const isHandled = !typesText
  return isHandled
}

/**
 * Starts a paragraph if the user clicks below an image, divider or table at the end of the text. Returns whether a
 * paragraph was started.
 */
function startParagraphOnClickBelow(editor: JournalBlockNoteEditor, view: EditorView, event: MouseEvent): boolean {
  if (!view.editable || event.button !== 0 || event.target !== view.dom) return false
  const lastBlock = editor.document.at(-1)
  const endsWithText = Array.isArray(lastBlock?.content)
  if (!lastBlock || endsWithText || !isBelowBlocks(view.dom, event)) return false
  event.preventDefault()
  startParagraphAfter(editor, lastBlock.id)
  view.focus()
  return true
}

function isBelowBlocks(text: HTMLElement, { clientY }: MouseEvent): boolean {
  const lastBlock = text.querySelector('.bn-block-group')?.lastElementChild
  return lastBlock != null && clientY > lastBlock.getBoundingClientRect().bottom
}

function startParagraphAfterCursor(editor: JournalBlockNoteEditor): void {
  startParagraphAfter(editor, editor.getTextCursorPosition().block.id)
}

/**
 * Whether pasted content starts with an image, a divider or a table. This is always false if the cursor is in a table
 * cell, because BlockNote has already turned the content into inline text.
 */
function startsWithAtomOrTable(node: Node | null): boolean {
  if (!node || node.isInline || node.isTextblock) return false
  return node.isAtom || node.type.name === 'table' || startsWithAtomOrTable(node.firstChild)
}

function highlightTextlessBlocks(doc: Node, { from, to, empty }: Selection): DecorationSet {
  const decorations: Decoration[] = []
  if (!empty) {
    doc.nodesBetween(from, to, (node, start) => {
      const end = start + node.nodeSize
      const isSelected = start >= from && end <= to
      if (isSelected && node.isBlock && node.isAtom) {
        decorations.push(Decoration.node(start, end, { 'data-selected': 'true' }))
      }
    })
  }
  return DecorationSet.create(doc, decorations)
}
