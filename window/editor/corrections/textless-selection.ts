/**
 * Corrects how BlockNote treats images and dividers, into which no cursor can be put:
 *
 * - If an image or divider is selected, typed text is ignored. Here it starts a new paragraph after that block.
 * - A click below an image at the end of the day puts the cursor above the image. Here it starts a new paragraph below.
 * - "Select all" starts at the first text, so an image at the top is neither copied nor deleted. Here it is included.
 */

import { createExtension } from '@blocknote/core'
import { type Node, Slice } from '@tiptap/pm/model'
import { AllSelection, NodeSelection, Plugin, type Selection, TextSelection } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { shortcutKey } from '../../ui/shortcut-key.ts'
import type { JournalBlockNoteEditor } from '../schema.ts'
import { startParagraphAfter } from './textless-blocks.ts'

/** Replaces BlockNote's own handling of keys for selected blocks, `replacedSelectionKeys`. */
export const TextlessSelectionExtension = createExtension(({ editor }) => {
  const journalEditor = editor as unknown as JournalBlockNoteEditor
  return {
    key: 'textless-selection',
    prosemirrorPlugins: [
      new Plugin<boolean>({
        // Whether a click made the selection.
        state: { init: () => false, apply: (transaction) => transaction.getMeta('pointer') === true },
        props: {
          // Don't scroll after a click, since the clicked image is already visible. If it is higher than the window,
          // scrolling would move its toolbar out of view.
          handleScrollToSelection({ state }) {
            return state.selection instanceof NodeSelection && this.getState(state) === true
          },
          handleKeyDown(view, event) {
            const { doc, selection, tr } = view.state
            const hasOnlyControlKey = (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey
            if (hasOnlyControlKey && shortcutKey(event).toLowerCase() === 'a') {
              view.dispatch(tr.setSelection(new AllSelection(doc)))
              return true
            }
            // These keys shrink the selection letter by letter, which only works with a text selection.
            if (selection instanceof AllSelection && event.shiftKey && /^(Arrow|Home|End|Page)/.test(event.key))
              view.dispatch(tr.setSelection(createFullTextSelection(doc)))
            // BlockNote can't split this selection at Enter, and finds no word to delete in it.
            if (selection instanceof AllSelection && /^(Enter|Backspace|Delete)$/.test(event.key)) {
              view.dispatch(tr.deleteSelection())
              return true
            }
            if (!(selection instanceof NodeSelection) || event.ctrlKey || event.metaKey) return false
            // Input methods report their keys as "Process", and accent keys as "Dead".
            const typesText = event.key.length === 1 || event.key === 'Process' || event.key === 'Dead'
            if (!typesText && event.key !== 'Enter') return false
            startParagraphAfter(journalEditor, journalEditor.getTextCursorPosition().block.id)
            return !typesText
          },
          handleDOMEvents: {
            mousedown(view, event) {
              const last = journalEditor.document.at(-1)
              const isBelowText =
                event.target === view.dom && event.clientY > (getTextBottom(view.dom) ?? Number.POSITIVE_INFINITY)
              if (!isBelowText || !view.editable || event.button !== 0 || !last || Array.isArray(last.content))
                return false
              event.preventDefault()
              startParagraphAfter(journalEditor, last.id)
              view.focus()
              return true
            },
          },
          createSelectionBetween({ state }, $anchor, $head) {
            // After "select all", the browser reports a selection from the first to the last letter. Keep the selection
            // of everything then.
            if (!(state.selection instanceof AllSelection)) return null
            const { from, to } = createFullTextSelection(state.doc)
            return $anchor.pos <= from && $head.pos >= to ? state.selection : null
          },
          // Otherwise everything would be pasted as nested blocks of the paragraph with the cursor.
          transformCopied: (slice, { state }) =>
            state.selection instanceof AllSelection ? Slice.maxOpen(slice.content) : slice,
          // An image or a table at the start would be nested in the paragraph with the cursor. Start a new paragraph
          // for it.
          handlePaste({ state: { selection } }, _event, slice) {
            const { parent } = selection.$from
            const isInText = selection.empty && parent.isTextblock && parent.childCount > 0
            if (isInText && startsWithTextlessBlock(slice.content.firstChild))
              startParagraphAfter(journalEditor, journalEditor.getTextCursorPosition().block.id)
            return false
          },
          decorations: ({ doc, selection }) =>
            selection instanceof NodeSelection ? null : highlightTextlessBlocks(doc, selection),
        },
      }),
    ],
  }
})

export const replacedSelectionKeys = 'nodeSelectionKeyboard'

const getTextBottom = (text: HTMLElement) =>
  text.querySelector('.bn-block-group')?.lastElementChild?.getBoundingClientRect().bottom

/** Returns the selection from the first to the last letter, which is the most that a browser can select. */
function createFullTextSelection(doc: Node): Selection {
  return TextSelection.between(doc.resolve(0), doc.resolve(doc.content.size))
}

/**
 * Whether pasted content starts with an image, a divider or a table. Content for a table cell never does, since
 * BlockNote has already turned it into inline text.
 */
function startsWithTextlessBlock(node: Node | null): boolean {
  if (!node || node.isInline || node.isTextblock) return false
  return node.isAtom || node.type.name === 'table' || startsWithTextlessBlock(node.firstChild)
}

/** Highlights images and dividers within selected text, since the browser highlights only the text. */
function highlightTextlessBlocks(doc: Node, { from, to, empty }: Selection): DecorationSet {
  const decorations: Decoration[] = []
  if (!empty) {
    doc.nodesBetween(from, to, (node, start) => {
      const end = start + node.nodeSize
      if (!node.isAtom || !node.isBlock || start < from || end > to) return
      decorations.push(Decoration.node(start, end, { 'data-selected': 'true' }))
    })
  }
  return DecorationSet.create(doc, decorations)
}
