import { createExtension, createStore } from '@blocknote/core'
import type { Node } from '@tiptap/pm/model'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'

const pluginKey = new PluginKey('highlighted-blocks')

/** Highlights the blocks that an open menu will change. The extension's store contains their ids. */
export const HighlightedBlocksExtension = createExtension(({ editor }) => {
  const store = createStore<string[]>([], {
    onUpdate: () => editor.transact((transaction) => transaction.setMeta(pluginKey, true)),
  })
  return {
    key: 'highlightedBlocks',
    store,
    prosemirrorPlugins: [
      new Plugin({
        key: pluginKey,
        props: {
          decorations: ({ doc }) => highlightBlocks(doc, store.state),
        },
      }),
    ],
  } as const
})

function highlightBlocks(doc: Node, blockIds: string[]): DecorationSet {
  if (blockIds.length === 0) return DecorationSet.empty
  const decorations: Decoration[] = []
  doc.descendants((node, position) => {
    const content = node.firstChild
    if (!blockIds.includes(node.attrs.id) || !content) return
    const start = position + 1 // the block's content is inside a container
    const end = start + content.nodeSize
    decorations.push(Decoration.node(start, end, { 'data-drag-menu-selected': 'true' }))
  })
  return DecorationSet.create(doc, decorations)
}
