import { createExtension } from '@blocknote/core'
import { Slice } from '@tiptap/pm/model'
import { Plugin } from '@tiptap/pm/state'

/**
 * Lets the user paste text whose first line is indented further than a later line. Such a copy starts with a block that
 * has nested blocks but no text of its own. BlockNote can't insert that block, and would lose the less indented lines
 * or even all lines.
 */
export const PasteFromIndentedExtension = createExtension(() => ({
  key: 'paste-from-indented',
  prosemirrorPlugins: [new Plugin({ props: { transformPasted: unwrapTextlessFirstBlock } })],
}))

/**
 * If the first copied block has no text of its own, replaces it by its nested blocks. Repeats this until the copied
 * content starts with text.
 */
function unwrapTextlessFirstBlock(slice: Slice): Slice {
  const group = slice.content.firstChild
  if (group?.type.name !== 'blockGroup') return slice
  const [firstBlock, ...otherBlocks] = group.children
  const nestedGroup = firstBlock?.firstChild
  const startsWithText = nestedGroup?.type.name !== 'blockGroup'
  if (startsWithText) return slice

  const newGroup = group.type.create(group.attrs, [...nestedGroup.children, ...otherBlocks])
  const newContent = slice.content.replaceChild(0, newGroup)
  const removedLevels = 2 // the first block and its nested group
  const newOpenStart = slice.openStart - removedLevels
  const endsInFirstBlock = otherBlocks.length === 0
  const newOpenEnd = endsInFirstBlock ? slice.openEnd - removedLevels : slice.openEnd
  return unwrapTextlessFirstBlock(new Slice(newContent, newOpenStart, newOpenEnd))
}
