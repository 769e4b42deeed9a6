/**
 * How the program writes Markdown: the text of a day for the analysis, the export and the clipboard, and what somebody writes
 * in a message.
 */

import type { EntryBlock } from '../entry-document.ts'
import { writeWords } from './write-words.ts'

export function writeMarkdown(blocks: EntryBlock[]): string {
  let text = ''
  let before: EntryBlock | undefined
  let number = 0
  for (const [index, block] of blocks.entries()) {
    const isCounted = isNumbered(block) && isNumbered(blocks[index - 1]) // an empty line begins anew
    number = isCounted ? number + 1 : Number(block.props?.start ?? 1)
    const written = writeBlock(block, number)
    if (!written.trim()) continue
    const goesOn = isNumbered(block) ? isCounted : isListItem(block) && isListItem(before) && !isNumbered(before)
    text += (text && (goesOn ? '\n' : '\n\n')) + written
    before = block
  }
  return text
}

const isListItem = (block: EntryBlock | undefined) => block?.type?.endsWith('ListItem') === true
const isNumbered = (block: EntryBlock | undefined) => block?.type === 'numberedListItem'

/**
 * Words that look like one have a backslash. Right below words, one that is empty or begins with another number would be read
 * as more of them.
 */
const BEGINS_WITH_ITEM = /^(?:\*|1\.) ./

function writeBlock(block: EntryBlock, number: number): string {
  const { type, props = {}, content, children = [] } = block
  const inner = writeMarkdown(children)
  if (isListItem(block)) {
    const marker = isNumbered(block) ? `${number}. ` : '* '
    const box = type === 'checkListItem' ? `[${props.checked ? 'x' : ' '}] ` : ''
    const text = box + writeWords(content) + (inner && (BEGINS_WITH_ITEM.test(inner) ? '\n' : '\n\n')) + inner
    return marker + text.replace(/\n(?!\n)/g, `\n${' '.repeat(marker.length)}`)
  }
  return [writeLines(type, props, content), inner].filter((text) => text.trim()).join('\n\n')
}

function writeLines(type: string | undefined, props: Record<string, unknown>, content: unknown): string {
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

/** Markdown knows no table without a head, so that may be empty. */
function writeTable({ headerRows, rows }: TableContent): string {
  const written = rows.map(({ cells }) => cells.map((cell) => writeWords(cell, 'cell')))
  const widths: number[] = []
  for (const cells of written) {
    for (const [column, { length }] of cells.entries()) widths[column] = Math.max(widths[column] ?? 3, length)
  }
  const line = (cells: string[], filling = ' ') =>
    `| ${widths.map((width, column) => (cells[column] ?? '').padEnd(width, filling)).join(' | ')} |`
  const [head, ...body] = headerRows ? written : [[], ...written]
  return [line(head ?? []), line([], '-'), ...body.map((cells) => line(cells))].join('\n')
}

function writeImage({ url, name, caption }: Record<string, unknown>): string {
  if (typeof url !== 'string' || !url) return ''
  const image = `![${writeWords(name || caption, 'link')}](${url})`
  return caption && name !== caption ? `${image}\n\n${writeWords(caption)}` : image
}
