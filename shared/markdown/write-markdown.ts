/**
 * Converts blocks of the editor to Markdown: days for the analysis, the export and the clipboard, and the messages that
 * the user writes to the AI.
 */

import type { EntryBlock } from '../entry-document.ts'
import { writeWords } from './write-words.ts'

export function writeMarkdown(blocks: EntryBlock[]): string {
  let text = ''
  let previous: EntryBlock | undefined
  let number = 0
  for (const [index, block] of blocks.entries()) {
    const continuesNumbering = isNumbered(block) && isNumbered(blocks[index - 1]) // after an empty line, the numbers begin again
    number = continuesNumbering ? number + 1 : Number(block.props?.start ?? 1)
    const markdown = writeBlock(block, number)
    if (!markdown.trim()) continue
    const continuesList = isNumbered(block)
      ? continuesNumbering
      : isListItem(block) && isListItem(previous) && !isNumbered(previous)
    text += (text && (continuesList ? '\n' : '\n\n')) + markdown
    previous = block
  }
  return text
}

const isListItem = (block: EntryBlock | undefined) => block?.type?.endsWith('ListItem') === true
const isNumbered = (block: EntryBlock | undefined) => block?.type === 'numberedListItem'

/**
 * Matches Markdown that begins with a list item that can stand directly below a line of text. An item that is empty, or
 * has another number than 1, needs an empty line before it. Without this, Markdown would read it as part of the text.
 */
const LIST_ITEM_BELOW_TEXT = /^(?:\*|1\.) ./

function writeBlock(block: EntryBlock, number: number): string {
  const { type, props = {}, content, children = [] } = block
  const childText = writeMarkdown(children)
  if (isListItem(block)) {
    const marker = isNumbered(block) ? `${number}. ` : '* '
    const checkBox = type === 'checkListItem' ? `[${props.checked ? 'x' : ' '}] ` : ''
    const text =
      checkBox + writeWords(content) + (childText && (LIST_ITEM_BELOW_TEXT.test(childText) ? '\n' : '\n\n')) + childText
    return marker + text.replace(/\n(?!\n)/g, `\n${' '.repeat(marker.length)}`)
  }
  return [writeOwnContent(type, props, content), childText].filter((text) => text.trim()).join('\n\n')
}

function writeOwnContent(type: string | undefined, props: Record<string, unknown>, content: unknown): string {
  switch (type) {
    case 'heading':
      return `${'#'.repeat(Number(props.level ?? 1))} ${writeWords(content, 'heading')}`
    case 'quote':
      return writeWords(content).replace(/^/gm, '> ')
    case 'divider':
      return '***'
    case 'table':
      return writeTable(content as TableContent)
    case 'image':
      return writeImage(props)
    default:
      return writeWords(content)
  }
}

interface TableContent {
  headerRows?: number
  rows: { cells: unknown[] }[]
}

/** A Markdown table needs a header row. If the table has none, an empty one is written. */
function writeTable({ headerRows, rows }: TableContent): string {
  const markdownRows = rows.map(({ cells }) => cells.map((cell) => writeWords(cell, 'cell')))
  const widths: number[] = []
  for (const cells of markdownRows) {
    for (const [column, { length }] of cells.entries()) widths[column] = Math.max(widths[column] ?? 3, length)
  }
  const writeRow = (cells: string[], filling = ' ') =>
    `| ${widths.map((width, column) => (cells[column] ?? '').padEnd(width, filling)).join(' | ')} |`
  const [header, ...body] = headerRows ? markdownRows : [[], ...markdownRows]
  return [writeRow(header ?? []), writeRow([], '-'), ...body.map((cells) => writeRow(cells))].join('\n')
}

function writeImage({ url, name, caption }: Record<string, unknown>): string {
  if (typeof url !== 'string' || !url) return ''
  const image = `![${writeWords(name || caption, 'link')}](${url})`
  return caption && name !== caption ? `${image}\n\n${writeWords(caption)}` : image
}
