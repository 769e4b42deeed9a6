import { createExtension } from '@blocknote/core'
import type { Fragment } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'

/** No link that one reads is longer. A copied picture, whose address holds the whole picture, has millions of letters. */
const LONGEST_LINK = 2000

/**
 * Pastes text that holds a very long word as it is. The editor kit looks for links in what is pasted, and for such a word
 * that takes seconds to minutes, in which the window stands still.
 */
export const LongWordsExtension = createExtension(() => ({
  key: 'long-words',
  runsBefore: ['link'],
  prosemirrorPlugins: [
    new Plugin({
      props: {
        handlePaste(view, _event, slice) {
          if (!holdsLongWord(slice.content)) return false
          view.dispatch(view.state.tr.replaceSelection(slice).scrollIntoView())
          return true
        },
      },
    }),
  ],
}))

function holdsLongWord(content: Fragment): boolean {
  let isFound = false
  content.descendants((node) => {
    isFound ||= node.isText && (node.text ?? '').split(/\s/).some((word) => word.length > LONGEST_LINK)
    return !isFound
  })
  return isFound
}
