import { SuggestionMenu } from '@blocknote/core/extensions'
import type { KeyboardEvent } from 'react'
import type { ComposerBlockNoteEditor } from './composer-schema.ts'
import type { MentionSuggestion } from './mention-search.ts'
import { REFLECTION_MENTION } from './reflection-mention.tsx'

interface ComposerKeyOptions {
  editor: ComposerBlockNoteEditor
  /** The suggestions that the "@" menu shows. They may still belong to the previous query. */
  suggestions: MentionSuggestion[]
  send: () => void
}

/** Handles keys before BlockNote gets them. Most keys are left to BlockNote. */
export function handleComposerKeyDown(event: KeyboardEvent, { editor, suggestions, send }: ComposerKeyOptions): void {
  const isPressedInText = event.target === editor.domElement // and not on a button, such as a mention
  const isPartOfInputMethod = event.nativeEvent.isComposing
  if (!isPressedInText || isPartOfInputMethod) return

  if (editor.getExtension(SuggestionMenu)?.shown()) {
    handleKeyInMentionMenu(event, editor, suggestions)
  } else if (isSendKey(event, editor)) {
    stopEvent(event)
    send()
  } else if (event.key === 'Backspace' || event.key === 'Delete') {
    if (deleteMentionAtCursor(editor, event.key)) stopEvent(event)
  } else if (event.key === 'Tab' && !isInList(editor)) {
    // Tab indents list items. In other blocks, BlockNote must not get the key, so that Tab moves the focus to the next
    // button.
    event.stopPropagation()
  }
}

function stopEvent(event: KeyboardEvent): void {
  event.preventDefault()
  event.stopPropagation()
}

function handleKeyInMentionMenu(
  event: KeyboardEvent,
  editor: ComposerBlockNoteEditor,
  suggestions: MentionSuggestion[],
): void {
  const menu = editor.getExtension(SuggestionMenu)
  const query = menu?.store.state?.query
  if (event.key === 'Escape') {
    menu?.closeMenu()
    stopEvent(event)
  } else if (event.key === 'Enter') {
    const [firstSuggestion] = suggestions
    const canChoose = firstSuggestion && 'result' in firstSuggestion && firstSuggestion.query === query
    if (!canChoose) stopEvent(event)
  } else if (/^\s$/.test(event.key) && query === '') {
    // In "lunch @ noon", the "@" mentions nothing. Close the menu, so that Enter sends the message.
    menu?.closeMenu()
  }
}

/** In lists and headings, Enter starts a new line, and only Control+Enter or Command+Enter sends the message. */
function isSendKey({ key, shiftKey, ctrlKey, metaKey }: KeyboardEvent, editor: ComposerBlockNoteEditor): boolean {
  if (key !== 'Enter' || shiftKey) return false
  return ctrlKey || metaKey || editor.getTextCursorPosition().block.type === 'paragraph'
}

function isInList(editor: ComposerBlockNoteEditor): boolean {
  const { type } = editor.getTextCursorPosition().block
  return type === 'bulletListItem' || type === 'numberedListItem'
}

/** Deletes the mention before or after the cursor, depending on the key. Returns false if there is no mention. */
function deleteMentionAtCursor(editor: ComposerBlockNoteEditor, key: 'Backspace' | 'Delete'): boolean {
  const { empty: isCursor, from, $from } = editor.prosemirrorState.selection
  const isBackspace = key === 'Backspace'
  const node = isBackspace ? $from.nodeBefore : $from.nodeAfter
  if (!editor.isEditable || !isCursor || node?.type.name !== REFLECTION_MENTION) return false
  const start = isBackspace ? from - node.nodeSize : from
  editor.transact((transaction) => transaction.delete(start, start + node.nodeSize))
  return true
}
