/** Converts Markdown to blocks of the editor. Syntax that has no matching block stays in the text. */

import type { List, ListItem, Nodes, PhrasingContent, Table } from 'mdast'
import type { EntryBlock } from '../entry-document.ts'
import { parseMarkdown } from './parse-markdown.ts'

export interface InlineItem {
  type: string
  text?: string
  styles?: Styles
  href?: string
  content?: InlineItem[]
}

type Styles = Partial<Record<'bold' | 'italic' | 'strike' | 'code', true>>

interface Source {
  markdown: string
  /** Nodes of these types aren't converted. Their Markdown stays in the text. */
  literalTypes: Nodes['type'][]
}

/**
 * Converts Markdown to blocks. Nodes of the `literalTypes` aren't converted: their Markdown stays in the text. Throws
 * if blocks are nested too deeply for the parser.
 */
export function markdownToBlocks(markdown: string, literalTypes: Nodes['type'][] = []): EntryBlock[] {
  return parseMarkdown(markdown).children.flatMap((node) => toBlocks(node, { markdown, literalTypes }))
}

function toBlocks(node: Nodes, source: Source): EntryBlock[] {
  if (source.literalTypes.includes(node.type)) return [createParagraph(toLiteralText(node, source))]
  switch (node.type) {
    case 'paragraph':
      return [createParagraph(...toInlineItems(node.children, source))]
    case 'heading': {
      const props = { level: Math.min(node.depth, 3) }
      return [{ type: 'heading', props, content: toInlineItems(node.children, source) }]
    }
    case 'list':
      return hasConsecutiveNumbers(node)
        ? node.children.map((item) => toListItem(item, node, source))
        : toNumberedParagraphs(node, source)
    case 'blockquote':
      return [{ type: 'quote', ...toContentAndChildren(node.children, source) }]
    case 'thematicBreak':
      return [{ type: 'divider' }]
    case 'table':
      return [{ type: 'table', content: toTableContent(node, source) }]
    case 'code':
      return [createParagraph(createTextItem(node.value))]
    default:
      return [createParagraph(toLiteralText(node, source))]
  }
}

const createTextItem = (text: string, styles: Styles = {}): InlineItem => ({ type: 'text', text, styles })
const createParagraph = (...content: InlineItem[]): EntryBlock => ({ type: 'paragraph', content })

function toLiteralText({ position }: Nodes, { markdown }: Source, styles?: Styles): InlineItem {
  return createTextItem(markdown.slice(position?.start.offset, position?.end.offset), styles)
}

/**
 * Converts the nodes in a quote or list item. The text of the first paragraph becomes the block's own content, and
 * everything else becomes its children. If there is no text at the beginning, the block's own content is empty.
 */
function toContentAndChildren(nodes: Nodes[], source: Source): { content: InlineItem[]; children: EntryBlock[] } {
  const blocks = nodes.flatMap((node) => toBlocks(node, source))
  const [first, ...others] = blocks
  const beginsWithText = Array.isArray(first?.content) && !first.children?.length && !first.type?.endsWith('ListItem')
  return beginsWithText
    ? { content: first?.content as InlineItem[], children: others }
    : { content: [], children: blocks }
}

function toListItem(item: ListItem, list: List, source: Source): EntryBlock {
  const { content, children } = toContentAndChildren(item.children, source)
  const hasCheckBox = typeof item.checked === 'boolean'
  // Elements whose type is in `literalTypes` keep their Markdown syntax as text. For a list item, this applies only to
  // the check box ("[x]" or "[ ]"). The rest of the item is converted.
  const keepsCheckBoxAsText = source.literalTypes.includes('listItem')
  if (hasCheckBox && !keepsCheckBoxAsText) {
    return { type: 'checkListItem', props: { checked: item.checked }, content, children }
  }
  if (hasCheckBox) content.unshift(createTextItem(item.checked ? '[x] ' : '[ ] '))
  if (!list.ordered) return { type: 'bulletListItem', content, children }
  const setsFirstNumber = item === list.children[0] && list.start !== 1
  return { type: 'numberedListItem', ...(setsFirstNumber && { props: { start: list.start } }), content, children }
}

/**
 * Returns whether the numbers of a list follow each other without gaps. Other lists become paragraphs, because the
 * editor numbers its lists itself: "24. Dezember" and "31. Dezember" would become 24 and 25.
 */
function hasConsecutiveNumbers({ start, children }: List): boolean {
  const firstNumber = start ?? 1
  return children.every(({ data }, index) => {
    const expectedNumber = firstNumber + index
    return !data?.marker || Number.parseInt(data.marker, 10) === expectedNumber
  })
}

function toNumberedParagraphs(list: List, source: Source): EntryBlock[] {
  return list.children.flatMap((item) => {
    const { content, children } = toContentAndChildren(item.children, source)
    return [createParagraph(createTextItem(`${item.data?.marker} `), ...content), ...children]
  })
}

/** A Markdown table always has a header row. If it is empty, the table in the editor has none. */
function toTableContent({ children }: Table, source: Source) {
  const rows = children.map((row) => ({ cells: row.children.map((cell) => toInlineItems(cell.children, source)) }))
  const hasHeader = rows[0]?.cells.some((cell) => cell.length > 0)
  return { type: 'tableContent', ...(hasHeader ? { headerRows: 1, rows } : { rows: rows.slice(1) }) }
}

function toInlineItems(nodes: PhrasingContent[], source: Source, styles: Styles = {}): InlineItem[] {
  return nodes.flatMap((node, index) => {
    switch (node.type) {
      case 'text': {
        // When the program writes Markdown, it adds a space between a URL and a line break. Remove this space here.
        const isBeforeLineBreak = nodes[index + 1]?.type === 'break'
        return createTextItem(isBeforeLineBreak ? node.value.replace(/ $/, '') : node.value, styles)
      }
      case 'break':
        return createTextItem('\n', styles)
      case 'strong':
        return toInlineItems(node.children, source, { ...styles, bold: true })
      case 'emphasis':
        return toInlineItems(node.children, source, { ...styles, italic: true })
      case 'delete':
        return toInlineItems(node.children, source, { ...styles, strike: true })
      case 'inlineCode':
        return createTextItem(node.value, { code: true })
      case 'link':
        return { type: 'link', href: node.url, content: toInlineItems(node.children, source, styles) }
      default:
        return toLiteralText(node, source, styles)
    }
  })
}
