import { SuggestionMenu } from '@blocknote/core/extensions'
import type { KeyboardEvent } from 'react'
import type { ComposerKitEditor } from './composer-schema.ts'
import type { MentionSuggestion } from './mention-search.ts'
import { REFLECTION_MENTION } from './reflection-mention.tsx'

interface ComposerKeys {
  editor: ComposerKitEditor
  /** What the open "@" menu offers for what is typed there by now. */
  suggestions: MentionSuggestion[]
  send: () => void
}

/** Sees each key before the editor does, and leaves it most of them. */
export function handleComposerKeyDown(event: KeyboardEvent, { editor, suggestions, send }: ComposerKeys): void {
  const { key, shiftKey, ctrlKey, metaKey, nativeEvent } = event
  // A chip inside the text has keys of its own, and so has an input method.
  if (event.target !== editor.domElement || nativeEvent.isComposing) return
  const take = () => {
    event.preventDefault()
    event.stopPropagation()
  }

  const menu = editor.getExtension(SuggestionMenu)
  if (menu?.shown()) {
    const [first] = suggestions
    const canChoose = first && 'result' in first && first.query === menu.store.state?.query
    // "Lunch @ noon" names no source, and Enter is to send it.
    const isSignAlone = /^\s$/.test(key) && menu.store.state?.query === ''
    if (key === 'Escape' || isSignAlone) menu.closeMenu()
    if (key === 'Escape' || (key === 'Enter' && !canChoose)) take()
    return
  }
  if ((key === 'Backspace' || key === 'Delete') && deleteMention(editor, key)) {
    take()
    return
  }

  const { type } = editor.getTextCursorPosition().block
  const isInList = type === 'bulletListItem' || type === 'numberedListItem'
  // Only a list is nested. Elsewhere the key leads on to the buttons.
  if (key === 'Tab' && !isInList) event.stopPropagation()
  if (key !== 'Enter' || shiftKey || !(ctrlKey || metaKey || type === 'paragraph')) return
  take()
  send()
}

function deleteMention(editor: ComposerKitEditor, key: 'Backspace' | 'Delete'): boolean {
  const { empty, from, $from } = editor.prosemirrorState.selection
  const node = key === 'Backspace' ? $from.nodeBefore : $from.nodeAfter
  if (!editor.isEditable || !empty || node?.type.name !== REFLECTION_MENTION) return false
  const start = key === 'Backspace' ? from - node.nodeSize : from
  editor.transact((change) => change.delete(start, start + node.nodeSize))
  return true
}
