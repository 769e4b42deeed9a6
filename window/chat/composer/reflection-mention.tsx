/**
 * A mention of an entry, moment, thread or reflection within a message. In the editor, it behaves like a single
 * character. In the Markdown of the message, it is a link.
 */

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
          editor.transact((transaction) => {
            const start = getPos()
            if (start === undefined || !editor.isEditable) return
            const node = transaction.doc.nodeAt(start)
            const isThisMention = node?.type.name === REFLECTION_MENTION && node.attrs.href === props.href
            if (isThisMention) transaction.delete(start, start + node.nodeSize)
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
    // Turn links to journal items into mentions when HTML is pasted. The priority is higher than that of BlockNote's
    // rule for ordinary links.
    node: implementation.node.extend({
      parseHTML() {
        const contextLinkRule = {
          tag: `a[href^="${REFLECTION_CONTEXT_LINK_PREFIX}"]`,
          priority: 60,
          getAttrs(link: HTMLElement) {
            const href = link.getAttribute('href') ?? ''
            return parseReflectionContextHref(href) ? { href, title: link.textContent } : false
          },
        }
        return [contextLinkRule, ...(this.parent?.() ?? [])]
      },
    }),
  },
}
