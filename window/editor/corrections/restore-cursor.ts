import { createExtension } from '@blocknote/core'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/**
 * Keeps the cursor in place when the focus returns to the text. After a search, for example, the browser would put the
 * cursor before the first word, or nowhere if the day starts with a checkbox or a divider.
 *
 * Escape removes the focus from the text, so that Tab leads to the next control. If the user types after Escape, the
 * focus returns to the text: they may have pressed Escape only to close a menu, without noticing that it was already
 * closed.
 */
export const RestoreCursorExtension = createExtension(() => ({
  key: 'restore-cursor',
  prosemirrorPlugins: [
    new Plugin({ view: returnFocusOnTyping, props: { handleDOMEvents: { focus: (view) => view.focus() } } }),
  ],
}))

const EDITING_KEYS = ['Enter', 'Backspace', 'Delete']

function returnFocusOnTyping(view: EditorView) {
  let wasLeftWithEscape = false
  const handleKeyDown = (event: KeyboardEvent) => {
    const isEscapeInText = event.key === 'Escape' && view.dom.contains(event.target as Node)
    const isNothingFocused = document.activeElement === document.body
    wasLeftWithEscape = (wasLeftWithEscape || isEscapeInText) && isNothingFocused
    if (!wasLeftWithEscape || !view.editable || event.defaultPrevented || event.isComposing) return

    if (typesCharacter(event)) {
      view.focus() // the text then receives this character
    } else if (EDITING_KEYS.includes(event.key)) {
      event.preventDefault()
      view.focus()
      view.dom.dispatchEvent(new KeyboardEvent('keydown', event))
    }
  }
  document.addEventListener('keydown', handleKeyDown)
  return { destroy: () => document.removeEventListener('keydown', handleKeyDown) }
}

function typesCharacter(event: KeyboardEvent): boolean {
  const isShortcut = (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph')
  return [...event.key].length === 1 && !isShortcut
}
