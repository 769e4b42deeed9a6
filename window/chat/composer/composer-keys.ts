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
  const { key, shiftKey, ctrlKey, metaKey, nativeEvent } = event
  // Ignore keys that are pressed on a button within the text, and keys that belong to an input method.
  if (event.target !== editor.domElement || nativeEvent.isComposing) return
  const stopKey = () => {
    event.preventDefault()
    event.stopPropagation()
  }

  const menu = editor.getExtension(SuggestionMenu)
  if (menu?.shown()) {
    const [firstSuggestion] = suggestions
    const canChoose =
      firstSuggestion && 'result' in firstSuggestion && firstSuggestion.query === menu.store.state?.query
    // In "lunch @ noon", the "@" mentions nothing. Close the menu, so that Enter sends the message.
    const isSpaceAfterTrigger = /^\s$/.test(key) && menu.store.state?.query === ''
    if (key === 'Escape' || isSpaceAfterTrigger) menu.closeMenu()
    if (key === 'Escape' || (key === 'Enter' && !canChoose)) stopKey()
    return
  }
  if ((key === 'Backspace' || key === 'Delete') && deleteMention(editor, key)) {
    stopKey()
    return
  }

  const { type } = editor.getTextCursorPosition().block
  const isInList = type === 'bulletListItem' || type === 'numberedListItem'
  // Tab indents list items. In other blocks, BlockNote must not get the key, so that Tab moves the focus to the next
  // button.
  if (key === 'Tab' && !isInList) event.stopPropagation()
  if (key !== 'Enter' || shiftKey || !(ctrlKey || metaKey || type === 'paragraph')) return
  stopKey()
  send()
}

function deleteMention(editor: ComposerBlockNoteEditor, key: 'Backspace' | 'Delete'): boolean {
  const { empty, from, $from } = editor.prosemirrorState.selection
  const node = key === 'Backspace' ? $from.nodeBefore : $from.nodeAfter
  if (!editor.isEditable || !empty || node?.type.name !== REFLECTION_MENTION) return false
  const start = key === 'Backspace' ? from - node.nodeSize : from
  editor.transact((transaction) => transaction.delete(start, start + node.nodeSize))
  return true
}
