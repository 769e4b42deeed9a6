import { createExtension } from '@blocknote/core'
import { SuggestionMenu } from '@blocknote/core/extensions'
import { Plugin } from '@tiptap/pm/state'

/**
 * In a dialog, Escape is the dialog's: it closes at once. The editor kit would only take the cursor out of the text, and
 * what is typed then, before the second Escape, would be lost. An open menu of the editor takes the key first, and
 * would never hear of it there by itself.
 */
export const LeaveDialogExtension = createExtension(({ editor }) => ({
  key: 'leave-dialog',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        handleDOMEvents: {
          keydown(view, event) {
            if (event.key !== 'Escape' || !view.dom.closest('[role=dialog]')) return false
            const menu = editor.getExtension(SuggestionMenu)
            if (menu?.shown()) {
              menu.closeMenu()
              event.preventDefault() // the dialog stays
            }
            return true
          },
        },
      },
    }),
  ],
}))
