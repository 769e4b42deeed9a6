import { createExtension } from '@blocknote/core'
import { Plugin } from '@tiptap/pm/state'
import { REFLECTION_MENTION } from './reflection-mention.tsx'

/**
 * Inserts a space when the user types a word directly after a mention. The first message of a chat beside a day begins
 * with a mention of the day's entry, and users don't type a space before their first word.
 */
export const SpaceAfterMentionExtension = createExtension(() => ({
  key: 'space-after-mention',
  prosemirrorPlugins: [
    new Plugin({
      props: {
        handleTextInput(view, from, to, text, insert) {
          const isAfterMention = view.state.doc.resolve(from).nodeBefore?.type.name === REFLECTION_MENTION
          const startsWord = /^[\p{L}\p{N}@]/u.test(text)
          if (!isAfterMention || !startsWord) return false
          view.dispatch(view.state.tr.insertText(' ', from, to))
          // Pass the character on to the other extensions. One of them opens the menu for "@".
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
