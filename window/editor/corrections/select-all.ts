import { createExtension } from '@blocknote/core'
import { type Node, Slice } from '@tiptap/pm/model'
import { AllSelection, Plugin, type Selection, TextSelection } from '@tiptap/pm/state'
import { getShortcutKey } from '../../ui/shortcut-key.ts'

/**
 * Lets "Select all" select the whole document. BlockNote would start at the first text, so an image at the top would be
 * neither copied nor deleted.
 */
export const SelectAllExtension = createExtension(() => ({
  key: 'select-all',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        handleKeyDown(view, event) {
          const { doc, selection, tr: transaction } = view.state
          if (isSelectAllShortcut(event)) {
            view.dispatch(transaction.setSelection(new AllSelection(doc)))
            return true
          }
          if (!(selection instanceof AllSelection)) return false
          // While the whole document is selected, BlockNote can't split a block at Enter, and finds no word to delete
          // at Control+Backspace. Delete the selection instead.
          if (/^(Enter|Backspace|Delete)$/.test(event.key)) {
            view.dispatch(transaction.deleteSelection())
            return true
          }
          // With Shift, these keys change the selection letter by letter. That only works with a text selection, so
          // first replace the selection of the whole document by a text selection.
          if (event.shiftKey && /^(Arrow|Home|End|Page)/.test(event.key))
            view.dispatch(transaction.setSelection(createFullTextSelection(doc)))
          return false
        },
        createSelectionBetween({ state }, $anchor, $head) {
          // After "Select all", the browser reports a selection from the first to the last letter. Keep the selection
          // of the whole document then.
          if (!(state.selection instanceof AllSelection)) return null
          const { from, to } = createFullTextSelection(state.doc)
          const containsAllText = $anchor.pos <= from && $head.pos >= to
          return containsAllText ? state.selection : null
        },
        // Without this, the copied blocks would be pasted as nested blocks of the paragraph with the cursor.
        transformCopied: (slice, { state }) =>
          state.selection instanceof AllSelection ? Slice.maxOpen(slice.content) : slice,
      },
    }),
  ],
}))

function isSelectAllShortcut(event: KeyboardEvent): boolean {
  const hasOnlyControlKey = (event.ctrlKey || event.metaKey) && !event.altKey && !event.shiftKey
  return hasOnlyControlKey && getShortcutKey(event).toLowerCase() === 'a'
}

/** Returns the selection from the first to the last letter, which is the most that a browser can select. */
function createFullTextSelection(doc: Node): Selection {
  return TextSelection.between(doc.resolve(0), doc.resolve(doc.content.size))
}
