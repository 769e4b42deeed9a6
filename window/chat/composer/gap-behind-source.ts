import { createExtension } from '@blocknote/core'
import { Plugin } from '@tiptap/pm/state'
import { REFLECTION_MENTION } from './reflection-mention.tsx'

/**
 * A word typed right behind a source gets its blank by itself. Beside a day the message begins with one, where nobody thinks
 * of typing a blank first.
 */
export const GapBehindSourceExtension = createExtension(() => ({
  key: 'gap-behind-source',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        handleTextInput(view, from, to, text, insert) {
          const before = view.state.doc.resolve(from).nodeBefore
          if (before?.type.name !== REFLECTION_MENTION || !/^[\p{L}\p{N}@]/u.test(text)) return false
          view.dispatch(view.state.tr.insertText(' ', from, to))
          // Behind the blank, "@" opens its menu.
          const isTaken = view.someProp('handleTextInput', (type) => type(view, from + 1, from + 1, text, insert))
          if (!isTaken) view.dispatch(view.state.tr.insertText(text).scrollIntoView())
          return true
        },
      },
    }),
  ],
}))
