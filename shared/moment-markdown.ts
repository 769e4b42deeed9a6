/** The text of a moment, which is stored as Markdown, as a reader sees it. */

import { fromMarkdown } from 'mdast-util-from-markdown'

/** Everything on one line. */
export function momentMarkdownToPlainText(markdown: string | null | undefined): string {
  if (!markdown?.trim()) return ''
  const text = PLAIN_LINE.test(markdown) ? markdown : readVisibleText(markdown)
  return text.replace(/\s+/g, ' ').trim()
}

/** Words that Markdown can't mean otherwise. Parsing takes a tenth of a millisecond, and lists show hundreds of texts. */
const PLAIN_LINE = /^\p{L}[\p{L}\p{M}\p{N} ,.;:?!'"“”‘’()…–—-]*$/u

function readVisibleText(markdown: string): string {
  try {
    return visibleMarkdownNodeText(fromMarkdown(markdown))
  } catch {
    return markdown // nested too deeply to be read
  }
}

/** A node of the Markdown tree, as far as its text goes. */
export interface MarkdownNode {
  type: string
  value?: string
  alt?: string | null
  children?: MarkdownNode[]
}

/** Their children stand apart from each other on the page. */
const SPACED = new Set(['root', 'blockquote', 'list', 'listItem', 'table', 'tableRow'])

export function visibleMarkdownNodeText({ type, value, alt, children = [] }: MarkdownNode): string {
  switch (type) {
    case 'html':
    case 'definition':
      return ''
    case 'image':
    case 'imageReference':
      return alt ?? ''
    case 'break':
      return ' '
    default:
      return value ?? children.map(visibleMarkdownNodeText).join(SPACED.has(type) ? ' ' : '')
  }
}
