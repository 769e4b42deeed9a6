/**
 * Converts blocks of the editor to Markdown. The blocks are either the text of a day (for the analysis, the export and
 * the clipboard) or a message that the user writes to the AI.
 */

import type { EntryBlock } from '../entry-document.ts'
import { inlineToMarkdown } from './inline-to-markdown.ts'

export function blocksToMarkdown(blocks: EntryBlock[]): string {
  let markdown = ''
  let previousNonEmptyBlock: EntryBlock | undefined
  let number = 0
  for (const [index, block] of blocks.entries()) {
    const previousBlock = blocks[index - 1]
    // An empty line ends a numbered list, and the next list begins again with its own first number. So compare the
    // block with the one right before it, even if that one is empty.
    const continuesNumbers = isNumbered(block) && isNumbered(previousBlock)
    number = continuesNumbers ? number + 1 : Number(block.props?.start ?? 1)
    const blockMarkdown = blockToMarkdown(block, number)
    if (!blockMarkdown.trim()) continue
    const continuesBullets = isUnnumberedItem(block) && isUnnumberedItem(previousNonEmptyBlock)
    if (markdown) markdown += continuesNumbers || continuesBullets ? '\n' : '\n\n'
    markdown += blockMarkdown
    previousNonEmptyBlock = block
  }
  return markdown
}

const isListItem = (block: EntryBlock | undefined) => block?.type?.endsWith('ListItem') === true
const isNumbered = (block: EntryBlock | undefined) => block?.type === 'numberedListItem'
const isUnnumberedItem = (block: EntryBlock | undefined) => isListItem(block) && !isNumbered(block)

/**
 * Matches Markdown that begins with a list item that can stand directly below a line of text. An item that is empty, or
 * has another number than 1, needs an empty line before it. Without the empty line, Markdown would read the item as
 * part of the text.
 */
const LIST_ITEM_BELOW_TEXT = /^(?:\*|1\.) ./

function blockToMarkdown(block: EntryBlock, number: number): string {
  const childMarkdown = blocksToMarkdown(block.children ?? [])
  if (isListItem(block)) return listItemToMarkdown(block, number, childMarkdown)
  const ownMarkdown = ownContentToMarkdown(block.type, block.props ?? {}, block.content)
  return [ownMarkdown, childMarkdown].filter((text) => text.trim()).join('\n\n')
}

function listItemToMarkdown(item: EntryBlock, number: number, childMarkdown: string): string {
  const marker = isNumbered(item) ? `${number}. ` : '* '
  const checkBox = item.type === 'checkListItem' ? `[${item.props?.checked ? 'x' : ' '}] ` : ''
  let text = checkBox + inlineToMarkdown(item.content)
  if (childMarkdown) text += (LIST_ITEM_BELOW_TEXT.test(childMarkdown) ? '\n' : '\n\n') + childMarkdown
  const indent = ' '.repeat(marker.length)
  return marker + text.replace(/\n(?!\n)/g, `\n${indent}`)
}

function ownContentToMarkdown(type: string | undefined, props: Record<string, unknown>, content: unknown): string {
  switch (type) {
    case 'heading':
      return `${'#'.repeat(Number(props.level ?? 1))} ${inlineToMarkdown(content, 'heading')}`
    case 'quote':
      return inlineToMarkdown(content).replace(/^/gm, '> ')
    case 'divider':
      return '***'
    case 'table':
      return tableToMarkdown(content as TableContent)
    case 'image':
      return imageToMarkdown(props)
    default:
      return inlineToMarkdown(content)
  }
}

interface TableContent {
  headerRows?: number
  rows: { cells: unknown[] }[]
}

/** A Markdown table needs a header row. If the table has none, an empty one is written. */
function tableToMarkdown({ headerRows, rows }: TableContent): string {
  const markdownRows = rows.map(({ cells }) => cells.map((cell) => inlineToMarkdown(cell, 'cell')))
  const columnWidths = getColumnWidths(markdownRows)
  const writeRow = (cells: string[], filling = ' ') =>
    `| ${columnWidths.map((width, column) => (cells[column] ?? '').padEnd(width, filling)).join(' | ')} |`
  const [header = [], ...body] = headerRows ? markdownRows : [[], ...markdownRows]
  return [writeRow(header), writeRow([], '-'), ...body.map((cells) => writeRow(cells))].join('\n')
}

function getColumnWidths(rows: string[][]): number[] {
  const widths: number[] = []
  for (const cells of rows) {
    for (const [column, { length }] of cells.entries()) widths[column] = Math.max(widths[column] ?? 3, length)
  }
  return widths
}

function imageToMarkdown({ url, name, caption }: Record<string, unknown>): string {
  if (typeof url !== 'string' || !url) return ''
  const image = `![${inlineToMarkdown(name || caption, 'link')}](${url})`
  return caption && name !== caption ? `${image}\n\n${inlineToMarkdown(caption)}` : image
}
