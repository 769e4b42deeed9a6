import { createExtension } from '@blocknote/core'
import type { Fragment } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'

/** An ordinary link has at most this many characters. The data URL of a copied image can have millions. */
const MAX_LINK_LENGTH = 2000

/**
 * Pastes text with a very long word, and doesn't look for links in it. BlockNote would search each word for links. For
 * a very long word, this takes seconds to minutes and blocks the window.
 */
export const PasteLongWordsExtension = createExtension(() => ({
  key: 'paste-long-words',
  runsBefore: ['link'],
  prosemirrorPlugins: [
    new Plugin({
      props: {
        handlePaste(view, _event, slice) {
          if (!hasLongWord(slice.content)) return false
          view.dispatch(view.state.tr.replaceSelection(slice).scrollIntoView())
          return true
        },
      },
    }),
  ],
}))

function hasLongWord(content: Fragment): boolean {
  let isFound = false
  content.descendants(({ text = '' }) => {
    isFound ||= text.split(/\s/).some((word) => word.length > MAX_LINK_LENGTH)
  })
  return isFound
}
