import { createExtension } from '@blocknote/core'
import { Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'

/**
 * Lets the user paste a copy that starts in an indented block and ends in a less indented one. Such a copy starts with
 * a block that has nested blocks but no text of its own. BlockNote can't insert that, and would lose the less indented
 * lines or everything.
 */
export const PasteFromIndentedExtension = createExtension(() => ({
  key: 'paste-from-indented',
  prosemirrorPlugins: [new Plugin({ props: { transformPasted: startWithText } })],
}))

function startWithText(slice: Slice): Slice {
  const group = slice.content.firstChild
  const [first, ...others] = group?.type.name === 'blockGroup' ? group.children : []
  const nestedGroup = first?.firstChild
  if (!group || nestedGroup?.type.name !== 'blockGroup') return slice
  const newGroup = group.type.create(group.attrs, [...nestedGroup.children, ...others])
  const openEnd = others.length > 0 ? slice.openEnd : slice.openEnd - 2 // everything is indented
  return startWithText(new Slice(slice.content.replaceChild(0, newGroup), slice.openStart - 2, openEnd))
}
