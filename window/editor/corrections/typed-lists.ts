/**
 * Decides when typed text becomes a list. BlockNote turns every number at the start of a line into a list number. If
 * the user then types a second number, it replaces the first one, so the date "24. 12. 2026" would lose its day.
 * Therefore:
 *
 * - Only "1." starts a numbered list.
 * - In a list item, the user may type the item's own number again.
 * - If the user types another number there, the line turns back into a paragraph with exactly the typed text.
 */

import { defaultBlockSpecs, type Extension, type ExtensionFactoryInstance } from '@blocknote/core'
import { closeHistory } from '@tiptap/pm/history'
import { Plugin, type Selection } from '@tiptap/pm/state'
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
      replace({ match: [, typedNumber = ''] }) {
        if (!startsListItem(editor, typedNumber)) return undefined
        return { type: 'numberedListItem', props: { start: Number(typedNumber) } }
      },
    })),
    prosemirrorPlugins: [
      ...(original.prosemirrorPlugins ?? []),
      new Plugin({
        props: { handleTextInput: (view, _from, _to, text) => text === ' ' && handleSpaceInListItem(view, editor) },
      }),
    ],
  }
}

/** Turns "-" and "*" into bullets, but not "+", which people use in lists of pros and cons. */
export const TypedBulletsExtension: ExtensionFactoryInstance = (context) => {
  const original = getOriginalExtension(defaultBlockSpecs.bulletListItem, context)
  return { ...original, inputRules: original.inputRules?.map((rule) => ({ ...rule, find: /^\s?[-*]\s$/ })) }
}

/**
 * Turns only ">" into a block quote. BlockNote would do the same with a quotation mark and a space, but every French
 * quotation begins with these.
 */
export const TypedQuotesExtension: ExtensionFactoryInstance = (context) => {
  const original = getOriginalExtension(defaultBlockSpecs.quote, context)
  return { ...original, inputRules: original.inputRules?.filter(({ find }) => find.test('> ')) }
}

function getOriginalExtension(
  { extensions: [extension] = [] }: { extensions?: (Extension | ExtensionFactoryInstance)[] },
  context: Parameters<ExtensionFactoryInstance>[0],
): Extension {
  if (!extension) throw new Error('BlockNote has no extension for these blocks')
  return typeof extension === 'function' ? extension(context) : extension
}

/** Whether a number that was typed at the start of a line makes the line a list item. */
function startsListItem(editor: JournalBlockNoteEditor, typedNumber: string): boolean {
  const { block, prevBlock } = editor.getTextCursorPosition()
  if (block.type === 'paragraph') {
    const wouldContinueList = prevBlock?.type === 'numberedListItem'
    return typedNumber === '1' && !wouldContinueList
  }
  const repeatsOwnNumber = typedNumber === String(getAutomaticNumber(editor)) // as text, since "01." is a date
  return repeatsOwnNumber
}

/**
 * Returns the number that the list item with the cursor gets from its position in the list. Returns undefined if the
 * user typed the number. Typed numbers are stored as `start`.
 */
function getAutomaticNumber(editor: JournalBlockNoteEditor): number | undefined {
  const { block } = editor.getTextCursorPosition()
  const isAutomatic = block.type === 'numberedListItem' && !block.props.start
  return isAutomatic ? getShownNumber(editor, block.id) : undefined
}

function getShownNumber(editor: JournalBlockNoteEditor, blockId: string): number {
  const item = editor.domElement?.querySelector<HTMLElement>(`[data-id="${blockId}"] [data-index]`)
  return Number(item?.dataset.index)
}

/** Matches the text of a line in which the user has only typed a list number, "-" or "*". */
const LIST_MARKER = /^(?:(\d+)\.|[-*])$/

/**
 * Handles a space that the user types after a number, "-" or "*" at the beginning of a numbered list item. If the line
 * is probably a date, such as "1. 5. 2027", it becomes a paragraph again. Returns whether this function has inserted
 * the space.
 */
function handleSpaceInListItem(view: EditorView, editor: JournalBlockNoteEditor): boolean {
  const { selection } = view.state
  const marker = findMarkerBeforeCursor(selection)
  if (!marker || editor.getTextCursorPosition().block.type !== 'numberedListItem') return false

  const [, typedNumber] = marker
  const automaticNumber = getAutomaticNumber(editor)
  const isBulletOrOwnNumber = !typedNumber || typedNumber === String(automaticNumber)
  if (automaticNumber && isBulletOrOwnNumber) return false

  view.dispatch(view.state.tr.insertText(' '))
  if (canLeaveList(editor)) turnIntoParagraph(editor, selection.$from.start())
  return true
}

/** Returns the match if the line contains nothing but a list marker, with the cursor after it. */
function findMarkerBeforeCursor({ $from: cursor, empty: isNothingSelected }: Selection): RegExpExecArray | null {
  const lineText = cursor.parent.textContent
  const isCursorAtLineEnd = isNothingSelected && cursor.parentOffset === lineText.length
  return isCursorAtLineEnd ? LIST_MARKER.exec(lineText) : null
}

/**
 * Returns whether the list item with the cursor can become a paragraph. It must be the last item, because the items
 * below it would otherwise get new numbers. If the list has only this item, the user must also have typed its number.
 * Otherwise, the user probably created the list with a menu.
 */
function canLeaveList(editor: JournalBlockNoteEditor): boolean {
  const { prevBlock, nextBlock } = editor.getTextCursorPosition()
  const isFirstItem = prevBlock?.type !== 'numberedListItem'
  const isLastItem = nextBlock?.type !== 'numberedListItem'
  const isOnlyItem = isFirstItem && isLastItem
  const hasTypedNumber = !getAutomaticNumber(editor)
  return isLastItem && (!isOnlyItem || hasTypedNumber)
}

/** Turns the list item with the cursor into a paragraph. If its number was typed, the number becomes text again. */
function turnIntoParagraph(editor: JournalBlockNoteEditor, lineStart: number): void {
  const { block } = editor.getTextCursorPosition()
  const hasTypedNumber = !getAutomaticNumber(editor)
  const restoredText = hasTypedNumber ? `${getShownNumber(editor, block.id)}. ` : ''
  editor.transact((transaction) => {
    closeHistory(transaction).insertText(restoredText, lineStart) // one undo returns the line to its list
    editor.updateBlock(block, { type: 'paragraph' })
  })
}
