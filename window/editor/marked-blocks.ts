import { createExtension, createStore } from '@blocknote/core'
import { Plugin, PluginKey } from '@tiptap/pm/state'
import { Decoration, DecorationSet } from '@tiptap/pm/view'

const pluginKey = new PluginKey('marked-blocks')

/** Shows which blocks an open menu will change: its store holds their ids. */
export const MarkedBlocksExtension = createExtension(({ editor }) => {
  const store = createStore<string[]>([], {
    onUpdate: () => editor.transact((step) => step.setMeta(pluginKey, true)),
  })
  return {
    key: 'markedBlocks',
    store,
    prosemirrorPlugins: [
      new Plugin({
        key: pluginKey,
        props: {
          decorations({ doc }) {
            if (store.state.length === 0) return DecorationSet.empty
            const marks: Decoration[] = []
            doc.descendants((node, position) => {
              if (!store.state.includes(node.attrs.id) || !node.firstChild) return
              const start = position + 1
              const mark = { 'data-drag-menu-selected': 'true' }
              marks.push(Decoration.node(start, start + node.firstChild.nodeSize, mark))
            })
            return DecorationSet.create(doc, marks)
          },
        },
      }),
    ],
  } as const
})
