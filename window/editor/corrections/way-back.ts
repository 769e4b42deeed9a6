import { createExtension } from '@blocknote/core'
import { Plugin } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/**
 * Whoever comes back to the text writes on where the cursor stood. After a search the browser would put it before the first
 * words, or nowhere when the day begins with a box or a divider.
 *
 * Escape takes the cursor out of the text, so that Tab can lead on from there. Whoever writes on instead, having closed a menu
 * that was not open any more, comes back too.
 */
export const WayBackExtension = createExtension(() => ({
  key: 'way-back',
  prosemirrorPlugins: [new Plugin({ view: listen, props: { handleDOMEvents: { focus: (view) => view.focus() } } })],
}))

const EDITING_KEYS = ['Enter', 'Backspace', 'Delete']

function listen(view: EditorView) {
  let hasLeft = false
  const hear = (event: KeyboardEvent) => {
    if (event.key === 'Escape') hasLeft ||= view.dom.contains(event.target as Node)
    hasLeft &&= document.activeElement === document.body
    if (!hasLeft || !view.editable || event.defaultPrevented || event.isComposing) return
    const isCommand = (event.ctrlKey || event.metaKey) && !event.getModifierState('AltGraph')
    const isLetter = [...event.key].length === 1 && !isCommand
    if (isLetter)
      view.focus() // in time for this very letter
    else if (EDITING_KEYS.includes(event.key)) {
      event.preventDefault()
      view.focus()
      view.dom.dispatchEvent(new KeyboardEvent('keydown', event))
    }
  }
  document.addEventListener('keydown', hear)
  return { destroy: () => document.removeEventListener('keydown', hear) }
}
