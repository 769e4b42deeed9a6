/**
 * A number at the beginning of a line is mostly a date. The editor kit would take it for a list, and the next one for
 * another: of "24. 12. 2026" the day would be gone. So only "1." begins a list, an item's own number may be typed once more,
 * and a line that turns out to be no item stands there as it was typed.
 */

import { defaultBlockSpecs, type Extension, type ExtensionFactoryInstance } from '@blocknote/core'
import { closeHistory } from '@tiptap/pm/history'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'
import type { JournalKitEditor } from '../schema.ts'

/** Each of these has the name of the kit's own extension for its blocks, and so takes its place. */
export const TypedListsExtension: ExtensionFactoryInstance = (context) => {
  const kit = kitExtension(defaultBlockSpecs.numberedListItem, context)
  const editor = context.editor as unknown as JournalKitEditor
  return {
    ...kit,
    inputRules: kit.inputRules?.map(({ find }) => ({
      find,
      replace({ match }) {
        const [, number] = match // as it was typed: "01." is a date
        const { block, prevBlock } = editor.getTextCursorPosition()
        const beginsList = number === '1' && prevBlock?.type !== 'numberedListItem' // which would count on
        const isItem = block.type === 'paragraph' ? beginsList : number === String(countedNumber(editor))
        return isItem ? { type: 'numberedListItem', props: { start: Number(number) } } : undefined
      },
    })),
    prosemirrorPlugins: [
      ...(kit.prosemirrorPlugins ?? []),
      new Plugin({
        props: { handleTextInput: (view, _from, _to, text) => text === ' ' && endNumber(view, editor) },
      }),
    ],
  }
}

/** A plus stays one: what speaks for something stands in a list below each other with what speaks against it. */
export const TypedBulletsExtension: ExtensionFactoryInstance = (context) => {
  const kit = kitExtension(defaultBlockSpecs.bulletListItem, context)
  return { ...kit, inputRules: kit.inputRules?.map((rule) => ({ ...rule, find: /^\s?[-*]\s$/ })) }
}

/** Only ">" begins a quote, and no quotation mark, behind which French has a blank. */
export const TypedQuotesExtension: ExtensionFactoryInstance = (context) => {
  const kit = kitExtension(defaultBlockSpecs.quote, context)
  return { ...kit, inputRules: kit.inputRules?.filter(({ find }) => find.test('> ')) }
}

function kitExtension(
  { extensions: [own] = [] }: { extensions?: (Extension | ExtensionFactoryInstance)[] },
  context: Parameters<ExtensionFactoryInstance>[0],
): Extension {
  if (!own) throw new Error('The editor kit has no extension for these blocks')
  return typeof own === 'function' ? own(context) : own
}

/** The number that the line with the cursor has only by its place in a list. One that was typed is its `start`. */
function countedNumber(editor: JournalKitEditor): number | undefined {
  const { block } = editor.getTextCursorPosition()
  return block.type === 'numberedListItem' && !block.props.start ? shownNumber(editor, block.id) : undefined
}

function shownNumber(editor: JournalKitEditor, blockId: string): number {
  return Number(editor.domElement?.querySelector<HTMLElement>(`[data-id="${blockId}"] [data-index]`)?.dataset.index)
}

/** The blank behind another number, or behind a sign for a list, at the beginning of a numbered item. */
function endNumber(view: EditorView, editor: JournalKitEditor): boolean {
  const { $from, empty } = view.state.selection
  const [sign, number] = /^(?:(\d+)\.|[-*])$/.exec($from.parent.textContent) ?? []
  if (!sign || !empty || $from.parentOffset !== sign.length) return false
  const { block, prevBlock, nextBlock } = editor.getTextCursorPosition()
  if (block.type !== 'numberedListItem') return false
  const counted = countedNumber(editor)
  if (counted && (!number || number === String(counted))) return false

  view.dispatch(view.state.tr.insertText(' '))
  const isFirst = prevBlock?.type !== 'numberedListItem'
  const isLast = nextBlock?.type !== 'numberedListItem' // otherwise those below would be counted anew
  if (!isLast || (counted && isFirst)) return true
  const before = counted ? '' : `${shownNumber(editor, block.id)}. `
  editor.transact((step) => {
    closeHistory(step).insertText(before, $from.start())
    editor.updateBlock(block, { type: 'paragraph' })
  })
  return true
}
