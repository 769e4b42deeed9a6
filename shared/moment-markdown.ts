/** The text of a moment, or any other that is stored as Markdown, as a reader sees it. */

import type { Nodes } from 'mdast'
import { cutText } from './cut-text.ts'
import { readMarkdown } from './markdown/read-markdown.ts'

/** Everything on one line. */
export function momentMarkdownToPlainText(markdown: string | null | undefined): string {
  if (!markdown?.trim()) return ''
  const text = PLAIN_LINE.test(markdown) ? markdown : readVisibleText(markdown)
  return text.replace(/\s+/g, ' ').trim()
}

/** Far more than a list or a title shows, so that the addresses of links find room. */
const BEGINNING = 4000

/** The same of what may be as long as a book: to read all of it for a line in a list would hold up the program. */
export const beginningToPlainText = (markdown: string | null | undefined) =>
  momentMarkdownToPlainText(markdown && cutText(markdown, BEGINNING))

/** Words that Markdown can't mean otherwise. Parsing takes a tenth of a millisecond, and lists show hundreds of texts. */
const PLAIN_LINE = /^\p{L}[\p{L}\p{M}\p{N} ,.;:?!'"“”‘’()…–—-]*$/u

function readVisibleText(markdown: string): string {
  try {
    return visibleText(readMarkdown(markdown))
  } catch {
    return markdown // nested too deeply to be read
  }
}

/** Their children stand apart from each other on the page. */
const SPACED = new Set<string>(['root', 'blockquote', 'list', 'listItem', 'table', 'tableRow'])

function visibleText(node: Nodes): string {
  switch (node.type) {
    case 'image':
    case 'imageReference':
      return node.alt ?? ''
    case 'break':
      return ' '
    case 'listItem':
      return [node.data?.marker ?? [], node.children.map(visibleText)].flat().join(' ')
  }
  if ('value' in node) return node.value
  return 'children' in node ? node.children.map(visibleText).join(SPACED.has(node.type) ? ' ' : '') : ''
}
