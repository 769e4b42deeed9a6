import { createExtension } from '@blocknote/core'
import { Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'

/**
 * What was copied from an indented line on to one further out begins within a block whose own words it lacks. The kit finds no
 * place for that, and would lose the lines further out, or everything.
 */
export const PasteFromIndentedExtension = createExtension(() => ({
  key: 'paste-from-indented',
  prosemirrorPlugins: [new Plugin({ props: { transformPasted: beginWithWords } })],
}))

function beginWithWords(copy: Slice): Slice {
  const lines = copy.content.firstChild
  const [first, ...others] = lines?.type.name === 'blockGroup' ? lines.children : []
  const indented = first?.firstChild
  if (!lines || indented?.type.name !== 'blockGroup') return copy
  const whole = lines.type.create(lines.attrs, [...indented.children, ...others])
  const openEnd = others.length > 0 ? copy.openEnd : copy.openEnd - 2 // all of it is indented
  return beginWithWords(new Slice(copy.content.replaceChild(0, whole), copy.openStart - 2, openEnd))
}
