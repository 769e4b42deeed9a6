/**
 * Decides when typed text becomes a list. BlockNote turns every number at the start of a line into a list item, and a
 * second number into another item: of the date "24. 12. 2026" the day would be lost. Therefore:
 *
 * - Only "1." starts a numbered list.
 * - In a list item, the user may type the item's own number again.
 * - If the user types another number there, the line turns back into a paragraph with exactly the typed text.
 */

import { defaultBlockSpecs, type Extension, type ExtensionFactoryInstance } from '@blocknote/core'
import { closeHistory } from '@tiptap/pm/history'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import type { JournalBlockNoteEditor } from '../schema.ts'

/**
 * Each extension in this file has the same `key` as BlockNote's own extension for the same block, and thereby replaces
 * it.
 */
export const TypedListsExtension: ExtensionFactoryInstance = (context) => {
  const original = getOriginalExtension(defaultBlockSpecs.numberedListItem, context)
  const editor = context.editor as unknown as JournalBlockNoteEditor
  return {
    ...original,
    inputRules: original.inputRules?.map(({ find }) => ({
      find,
      replace({ match }) {
        const [, number] = match // compared as text, since "01." is a date
        const { block, prevBlock } = editor.getTextCursorPosition()
        const startsList = number === '1' && prevBlock?.type !== 'numberedListItem' // else it would continue that list
        const isItem = block.type === 'paragraph' ? startsList : number === String(getAutomaticNumber(editor))
        return isItem ? { type: 'numberedListItem', props: { start: Number(number) } } : undefined
      },
    })),
    prosemirrorPlugins: [
      ...(original.prosemirrorPlugins ?? []),
      new Plugin({
        props: { handleTextInput: (view, _from, _to, text) => text === ' ' && handleSpaceAfterNumber(view, editor) },
      }),
    ],
  }
}

/** Turns "-" and "*" into bullets, but not "+", which people use in lists of pros and cons. */
export const TypedBulletsExtension: ExtensionFactoryInstance = (context) => {
  const original = getOriginalExtension(defaultBlockSpecs.bulletListItem, context)
  return { ...original, inputRules: original.inputRules?.map((rule) => ({ ...rule, find: /^\s?[-*]\s$/ })) }
}

/** Turns only ">" into a quote. BlockNote also accepts a quotation mark, which is followed by a space in French. */
export const TypedQuotesExtension: ExtensionFactoryInstance = (context) => {
  const original = getOriginalExtension(defaultBlockSpecs.quote, context)
  return { ...original, inputRules: original.inputRules?.filter(({ find }) => find.test('> ')) }
}

function getOriginalExtension(
  { extensions: [own] = [] }: { extensions?: (Extension | ExtensionFactoryInstance)[] },
  context: Parameters<ExtensionFactoryInstance>[0],
): Extension {
  if (!own) throw new Error('BlockNote has no extension for these blocks')
  return typeof own === 'function' ? own(context) : own
}

/**
 * Returns the number that the list item with the cursor has because of its position. Returns undefined if the number
 * was typed, which is stored as `start`.
 */
function getAutomaticNumber(editor: JournalBlockNoteEditor): number | undefined {
  const { block } = editor.getTextCursorPosition()
  return block.type === 'numberedListItem' && !block.props.start ? getShownNumber(editor, block.id) : undefined
}

function getShownNumber(editor: JournalBlockNoteEditor, blockId: string): number {
  return Number(editor.domElement?.querySelector<HTMLElement>(`[data-id="${blockId}"] [data-index]`)?.dataset.index)
}

/**
 * Handles a space after a number, "-" or "*" at the beginning of a numbered item. If the number isn't the item's own,
 * the item turns back into a paragraph, unless that would change the numbers of other items. Returns whether the space
 * has been inserted.
 */
function handleSpaceAfterNumber(view: EditorView, editor: JournalBlockNoteEditor): boolean {
  const { $from, empty } = view.state.selection
  const [sign, number] = /^(?:(\d+)\.|[-*])$/.exec($from.parent.textContent) ?? []
  if (!sign || !empty || $from.parentOffset !== sign.length) return false
  const { block, prevBlock, nextBlock } = editor.getTextCursorPosition()
  if (block.type !== 'numberedListItem') return false
  const automaticNumber = getAutomaticNumber(editor)
  if (automaticNumber && (!number || number === String(automaticNumber))) return false

  view.dispatch(view.state.tr.insertText(' '))
  const isFirst = prevBlock?.type !== 'numberedListItem'
  const isLast = nextBlock?.type !== 'numberedListItem' // otherwise the items below would get new numbers
  if (!isLast || (automaticNumber && isFirst)) return true
  const restoredText = automaticNumber ? '' : `${getShownNumber(editor, block.id)}. `
  editor.transact((transaction) => {
    closeHistory(transaction).insertText(restoredText, $from.start())
    editor.updateBlock(block, { type: 'paragraph' })
  })
  return true
}
