/** Markdown as blocks of the editor. What it has no block for stays as it is written. */

import type { List, ListItem, Nodes, PhrasingContent, Table } from 'mdast'
import type { EntryBlock } from '../entry-document.ts'
import { readMarkdown } from './read-markdown.ts'

export interface InlineItem {
  type: string
  text?: string
  styles?: Styles
  href?: string
  content?: InlineItem[]
}

type Styles = Partial<Record<'bold' | 'italic' | 'strike' | 'code', true>>

/** The text that is read, and the kinds of its parts that are to stay as they are written. */
interface Source {
  markdown: string
  literal: Nodes['type'][]
}

/** Fails for what is nested too deeply to be read. */
export function markdownToBlocks(markdown: string, literal: Nodes['type'][] = []): EntryBlock[] {
  return readMarkdown(markdown).children.flatMap((node) => toBlocks(node, { markdown, literal }))
}

function toBlocks(node: Nodes, source: Source): EntryBlock[] {
  if (source.literal.includes(node.type)) return [paragraph(asWritten(node, source))]
  switch (node.type) {
    case 'paragraph':
      return [paragraph(...toInline(node.children, source))]
    case 'heading': {
      const props = { level: Math.min(node.depth, 3) }
      return [{ type: 'heading', props, content: toInline(node.children, source) }]
    }
    case 'list':
      return countsUp(node) ? node.children.map((item) => toListItem(item, node, source)) : toLines(node, source)
    case 'blockquote':
      return [{ type: 'quote', ...toWordsAndNested(node.children, source) }]
    case 'thematicBreak':
      return [{ type: 'divider' }]
    case 'table':
      return [{ type: 'table', content: toTable(node, source) }]
    case 'code':
      return [paragraph(text(node.value))]
    default:
      return [paragraph(asWritten(node, source))]
  }
}

const text = (text: string, styles: Styles = {}): InlineItem => ({ type: 'text', text, styles })
const paragraph = (...content: InlineItem[]): EntryBlock => ({ type: 'paragraph', content })

function asWritten({ position }: Nodes, { markdown }: Source, styles?: Styles): InlineItem {
  return text(markdown.slice(position?.start.offset, position?.end.offset), styles)
}

/** The words of a block are its first paragraph. What begins with a list has none of its own. */
function toWordsAndNested(nodes: Nodes[], source: Source): { content: InlineItem[]; children: EntryBlock[] } {
  const blocks = nodes.flatMap((node) => toBlocks(node, source))
  const [first, ...others] = blocks
  const isWords = Array.isArray(first?.content) && !first.children?.length && !first.type?.endsWith('ListItem')
  return isWords ? { content: first?.content as InlineItem[], children: others } : { content: [], children: blocks }
}

function toListItem(item: ListItem, list: List, source: Source): EntryBlock {
  const { content, children } = toWordsAndNested(item.children, source)
  if (typeof item.checked === 'boolean') {
    if (!source.literal.includes('listItem')) {
      return { type: 'checkListItem', props: { checked: item.checked }, content, children }
    }
    content.unshift(text(item.checked ? '[x] ' : '[ ] ')) // of an item only its box can be words
  }
  if (!list.ordered) return { type: 'bulletListItem', content, children }
  const isFirst = item === list.children[0] && list.start !== 1
  return { type: 'numberedListItem', ...(isFirst && { props: { start: list.start } }), content, children }
}

/** The editor counts by itself, so "24. Dezember" and "31. Dezember" are no list in it. */
const countsUp = ({ start, children }: List) =>
  children.every(({ data }, index) => !data?.marker || Number.parseInt(data.marker, 10) === (start ?? 1) + index)

function toLines({ children }: List, source: Source): EntryBlock[] {
  return children.flatMap((item) => {
    const { content, children } = toWordsAndNested(item.children, source)
    return [paragraph(text(`${item.data?.marker} `), ...content), ...children]
  })
}

/** Markdown knows no table without a head, so that may be empty. */
function toTable({ children }: Table, source: Source) {
  const rows = children.map((row) => ({ cells: row.children.map((cell) => toInline(cell.children, source)) }))
  const hasHead = rows[0]?.cells.some((cell) => cell.length > 0)
  return { type: 'tableContent', ...(hasHead ? { headerRows: 1, rows } : { rows: rows.slice(1) }) }
}

function toInline(nodes: PhrasingContent[], source: Source, styles: Styles = {}): InlineItem[] {
  return nodes.flatMap((node, index) => {
    switch (node.type) {
      case 'text':
        // An address at the end of a line is followed by a blank.
        return text(nodes[index + 1]?.type === 'break' ? node.value.replace(/ $/, '') : node.value, styles)
      case 'break':
        return text('\n', styles)
      case 'strong':
        return toInline(node.children, source, { ...styles, bold: true })
      case 'emphasis':
        return toInline(node.children, source, { ...styles, italic: true })
      case 'delete':
        return toInline(node.children, source, { ...styles, strike: true })
      case 'inlineCode':
        return text(node.value, { code: true })
      case 'link':
        return { type: 'link', href: node.url, content: toInline(node.children, source, styles) }
      default:
        return asWritten(node, source, styles)
    }
  })
}
