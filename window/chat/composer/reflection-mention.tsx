/** A source inside a message: one item of the journal, as indivisible as a letter, and a Markdown link once it is sent. */

import { createReactInlineContentSpec } from '@blocknote/react'
import { parseReflectionContextHref, REFLECTION_CONTEXT_LINK_PREFIX } from '#shared/reflection-context-links.ts'
import { MentionChip } from './mention-chip.tsx'

export const REFLECTION_MENTION = 'reflectionMention'

const spec = createReactInlineContentSpec(
  { type: REFLECTION_MENTION, propSchema: { href: { default: '' }, title: { default: '' } }, content: 'none' },
  {
    render: ({ inlineContent: { props }, editor, getPos }) => (
      <MentionChip
        {...props}
        onRemove={() => {
          editor.transact((change) => {
            const start = getPos()
            const node = editor.isEditable && start !== undefined ? change.doc.nodeAt(start) : null
            if (start === undefined || node?.type.name !== REFLECTION_MENTION || node.attrs.href !== props.href) return
            change.delete(start, start + node.nodeSize)
          })
          editor.focus()
        }}
      />
    ),
  },
)

const { implementation } = spec

export const reflectionMention: typeof spec = {
  ...spec,
  implementation: {
    ...implementation,
    toExternalHTML({ props: { href, title } }: { props: { href: string; title: string } }) {
      const dom = document.createElement('a')
      dom.href = href
      dom.textContent = title
      return { dom }
    },
    // Read back before the editor kit's own rule makes an ordinary link of it.
    node: implementation.node.extend({
      parseHTML() {
        const asLink = {
          tag: `a[href^="${REFLECTION_CONTEXT_LINK_PREFIX}"]`,
          priority: 60,
          getAttrs(link: HTMLElement) {
            const href = link.getAttribute('href') ?? ''
            return parseReflectionContextHref(href) ? { href, title: link.textContent } : false
          },
        }
        return [asLink, ...(this.parent?.() ?? [])]
      },
    }),
  },
}
