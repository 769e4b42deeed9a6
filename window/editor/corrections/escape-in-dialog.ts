import { createExtension } from '@blocknote/core'
import { SuggestionMenu } from '@blocknote/core/extensions'
import { Plugin } from '@tiptap/pm/state'

/**
 * Lets Escape close the dialog around the editor. BlockNote would only remove the focus from the text, and anything
 * typed before a second Escape would be lost. If a menu of the editor is open, Escape closes only that menu, which
 * BlockNote doesn't ensure within a dialog.
 */
export const EscapeInDialogExtension = createExtension(({ editor }) => ({
  key: 'escape-in-dialog',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        handleDOMEvents: {
          keydown(view, event) {
            if (event.key !== 'Escape' || !view.dom.closest('[role=dialog]')) return false
            const menu = editor.getExtension(SuggestionMenu)
            if (menu?.shown()) {
              menu.closeMenu()
              event.preventDefault() // keeps the dialog open
            }
            return true // BlockNote doesn't receive the key
          },
        },
      },
    }),
  ],
}))
