/**
 * Writing on where the cursor can't stand: on a selected image or divider, and below one that ends the day. The editor kit
 * swallows the first and puts the second above the image. It also lets "select all" begin at the first text, so that an
 * image at the top of the day is neither copied nor deleted.
 */

import { createExtension } from '@blocknote/core'
import { type Node, Slice } from '@tiptap/pm/model'
import { AllSelection, NodeSelection, Plugin, type Selection, TextSelection } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'
import { shortcutKey } from '../../ui/shortcut-key.ts'
import type { JournalKitEditor } from '../schema.ts'
import { writeInNewParagraph } from './textless-blocks.ts'

/** Takes the place of the editor kit's keys for selected blocks, `replacedSelectionKeys`. */
export const TextlessSelectionExtension = createExtension(({ editor }) => {
  const journal = editor as unknown as JournalKitEditor
  return {
    key: 'textless-selection',
    prosemirrorPlugins: [
      new Plugin<boolean>({
        // Whether a click made the selection.
        state: { init: () => false, apply: (step) => step.getMeta('pointer') === true },
        props: {
          // What is clicked is in view. A photo higher than the window would be moved, and its buttons away.
          handleScrollToSelection({ state }) {
            return state.selection instanceof NodeSelection && this.getState(state) === true
          },
          handleKeyDown(view, event) {
            const { doc, selection, tr } = view.state
            if (
              shortcutKey(event).toLowerCase() === 'a' &&
              (event.ctrlKey || event.metaKey) &&
              !event.altKey &&
              !event.shiftKey
            ) {
              view.dispatch(tr.setSelection(new AllSelection(doc)))
              return true
            }
            // What is taken back from the end are letters again.
            if (selection instanceof AllSelection && event.shiftKey && /^(Arrow|Home|End|Page)/.test(event.key))
              view.dispatch(tr.setSelection(allText(doc)))
            // The editor kit can split no such selection, and finds no word in it.
            if (selection instanceof AllSelection && /^(Enter|Backspace|Delete)$/.test(event.key)) {
              view.dispatch(tr.deleteSelection())
              return true
            }
            if (!(selection instanceof NodeSelection) || event.ctrlKey || event.metaKey) return false
            // Letters that an input method composes come as "Process", and those of a dead key as "Dead".
            const writes = event.key.length === 1 || event.key === 'Process' || event.key === 'Dead'
            if (!writes && event.key !== 'Enter') return false
            writeInNewParagraph(journal, journal.getTextCursorPosition().block.id)
            return !writes
          },
          handleDOMEvents: {
            mousedown(view, event) {
              const last = journal.document.at(-1)
              const isBelow =
                event.target === view.dom && event.clientY > (bottomOf(view.dom) ?? Number.POSITIVE_INFINITY)
              if (!isBelow || !view.editable || event.button !== 0 || !last || Array.isArray(last.content)) return false
              event.preventDefault()
              writeInNewParagraph(journal, last.id)
              view.focus()
              return true
            },
          },
          createSelectionBetween({ state }, $anchor, $head) {
            // The browser reads the selection of everything back as the text from the first letter to the last.
            if (!(state.selection instanceof AllSelection)) return null
            const { from, to } = allText(state.doc)
            return $anchor.pos <= from && $head.pos >= to ? state.selection : null
          },
          // Otherwise it would be pasted as what is nested in the paragraph with the cursor.
          transformCopied: (slice, { state }) =>
            state.selection instanceof AllSelection ? Slice.maxOpen(slice.content) : slice,
          // What begins with an image or a table would be nested in the paragraph behind whose words it is pasted.
          handlePaste({ state: { selection } }, _event, slice) {
            const { parent } = selection.$from
            if (
              selection.empty &&
              parent.isTextblock &&
              parent.childCount > 0 &&
              startsTextless(slice.content.firstChild)
            )
              writeInNewParagraph(journal, journal.getTextCursorPosition().block.id)
            return false
          },
          decorations: ({ doc, selection }) =>
            selection instanceof NodeSelection ? null : markTextless(doc, selection),
        },
      }),
    ],
  }
})

export const replacedSelectionKeys = 'nodeSelectionKeyboard'

const bottomOf = (text: HTMLElement) =>
  text.querySelector('.bn-block-group')?.lastElementChild?.getBoundingClientRect().bottom

/** All that the browser can select by itself. */
function allText(doc: Node): Selection {
  return TextSelection.between(doc.resolve(0), doc.resolve(doc.content.size))
}

/** Words on their own are what comes into a table's cell. */
function startsTextless(node: Node | null): boolean {
  if (!node || node.isInline || node.isTextblock) return false
  return node.isAtom || node.type.name === 'table' || startsTextless(node.firstChild)
}

/** The browser colours selected text, and leaves out what lies between. */
function markTextless(doc: Node, { from, to, empty }: Selection): DecorationSet {
  const marks: Decoration[] = []
  if (!empty) {
    doc.nodesBetween(from, to, (node, start) => {
      const end = start + node.nodeSize
      if (!node.isAtom || !node.isBlock || start < from || end > to) return
      marks.push(Decoration.node(start, end, { 'data-selected': 'true' }))
    })
  }
  return DecorationSet.create(doc, marks)
}
