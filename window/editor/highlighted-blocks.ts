import { createExtension, createStore } from '@blocknote/core'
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
          decorations({ doc }) {
            if (store.state.length === 0) return DecorationSet.empty
            const decorations: Decoration[] = []
            doc.descendants((node, position) => {
              if (!store.state.includes(node.attrs.id) || !node.firstChild) return
              const start = position + 1
              const attributes = { 'data-drag-menu-selected': 'true' }
              decorations.push(Decoration.node(start, start + node.firstChild.nodeSize, attributes))
            })
            return DecorationSet.create(doc, decorations)
          },
        },
      }),
    ],
  } as const
})
