/** The text of a moment, which is stored as Markdown, as a reader sees it. */
import { fromMarkdown } from 'mdast-util-from-markdown'

/** Everything on one line. */
export function momentMarkdownToPlainText(markdown: string | null | undefined): string {
  if (!markdown?.trim()) return ''
  return readVisibleText(markdown).replace(/\s+/g, ' ').trim()
}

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
