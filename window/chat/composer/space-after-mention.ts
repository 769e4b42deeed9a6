import { createExtension } from '@blocknote/core'
import { Plugin } from '@tiptap/pm/state'
import { REFLECTION_MENTION } from './reflection-mention.tsx'

/**
 * Inserts a space when the user types a word directly after a mention. A new message beside a day starts with a
 * mention, and nobody thinks of typing a space first.
 */
export const SpaceAfterMentionExtension = createExtension(() => ({
  key: 'gap-behind-source',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        handleTextInput(view, from, to, text, insert) {
          const nodeBefore = view.state.doc.resolve(from).nodeBefore
          if (nodeBefore?.type.name !== REFLECTION_MENTION || !/^[\p{L}\p{N}@]/u.test(text)) return false
          view.dispatch(view.state.tr.insertText(' ', from, to))
          // Let other extensions handle the character now, since "@" opens its menu only after a space.
          const isHandled = view.someProp('handleTextInput', (handleTextInput) =>
            handleTextInput(view, from + 1, from + 1, text, insert),
          )
          if (!isHandled) view.dispatch(view.state.tr.insertText(text).scrollIntoView())
          return true
        },
      },
    }),
  ],
}))
