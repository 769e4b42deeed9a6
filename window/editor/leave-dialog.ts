import { createExtension } from '@blocknote/core'
import { SuggestionMenu } from '@blocknote/core/extensions'
import { Plugin } from '@tiptap/pm/state'

/**
 * In a dialog, Escape is the dialog's: it closes at once. The editor kit would only take the cursor out of the text, and
 * what is typed then, before the second Escape, would be lost. An open menu of the editor still takes the key first.
 */
export const LeaveDialogExtension = createExtension(({ editor }) => ({
  key: 'leave-dialog',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        handleDOMEvents: {
          keydown: (view, event) =>
            event.key === 'Escape' &&
            view.dom.closest('[role=dialog]') !== null &&
            !editor.getExtension(SuggestionMenu)?.shown(),
        },
      },
    }),
  ],
}))
