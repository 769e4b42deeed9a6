/** Converts Markdown, such as the text of a moment, to the plain text that a reader sees. */

import type { Nodes } from 'mdast'
import { cutText } from './cut-text.ts'
import { parseMarkdown } from './markdown/parse-markdown.ts'

/** Converts Markdown to plain text on one line. */
export function momentMarkdownToPlainText(markdown: string | null | undefined): string {
  if (!markdown?.trim()) return ''
  const text = PLAIN_TEXT.test(markdown) ? markdown : parseVisibleText(markdown)
  return text.replace(/\s+/g, ' ').trim()
}

/** The number of characters to convert. Lists show far fewer, but the text can contain long URLs that aren't shown. */
const MAX_PREVIEW_LENGTH = 4000

/**
 * Converts only the beginning of a text, for previews in lists. A text can be as long as a book, and parsing all of it
 * would be slow.
 */
export const markdownToPreviewText = (markdown: string | null | undefined) =>
  momentMarkdownToPlainText(markdown && cutText(markdown, MAX_PREVIEW_LENGTH))

/**
 * Matches text without any Markdown syntax, which doesn't have to be parsed. Parsing takes a tenth of a millisecond,
 * and lists show hundreds of texts.
 */
const PLAIN_TEXT = /^\p{L}[\p{L}\p{M}\p{N} ,.;:?!'"“”‘’()…–—-]*$/u

function parseVisibleText(markdown: string): string {
  try {
    return visibleMarkdownNodeText(parseMarkdown(markdown))
  } catch {
    return markdown // the parser fails if blocks are nested too deeply
  }
}

/** The children of these nodes are separate blocks or cells, so their texts need a space between them. */
const NODES_WITH_SPACES = new Set<string>(['root', 'blockquote', 'list', 'listItem', 'table', 'tableRow'])

function visibleMarkdownNodeText(node: Nodes): string {
  switch (node.type) {
    case 'image':
    case 'imageReference':
      return node.alt ?? ''
    case 'break':
      return ' '
    case 'listItem': {
      const texts = node.children.map(visibleMarkdownNodeText)
      const marker = node.data?.marker
      return (marker === undefined ? texts : [marker, ...texts]).join(' ')
    }
  }
  if ('value' in node) return node.value
  if (!('children' in node)) return ''
  const separator = NODES_WITH_SPACES.has(node.type) ? ' ' : ''
  return node.children.map(visibleMarkdownNodeText).join(separator)
}
