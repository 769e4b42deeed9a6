import { MONTH_NAMES } from './dates.ts'

/** Matches the marker at the beginning of a list item. "24. Dezember" and "3. 5." are dates, and not markers. */
const MARKER = String.raw`[ \t]*(?:[-*+]|\d+[.)](?![ \t]+(?:(?:${MONTH_NAMES})\b|\d+\.)))[ \t]+`
const LIST_ITEM = new RegExp(`^${MARKER}`, 'i')
const MARKERS = new RegExp(String.raw`^(?:${MARKER}(?:\[[ xX]\][ \t]+)?|[ \t]*(?:#{1,6}|>)[ \t]+)`, 'gim')

/** Returns the text that a reader of Markdown sees, without the syntax characters. */
export const markdownToText = (markdown: string) =>
  markdown
    .replace(/^\|(?:[ \t]*:?-+:?[ \t]*\|)+[ \t]*$\n?/gm, '')
    .replace(/^\|(.*)\|[ \t]*$/gm, (_row, cells: string) => tableRowToText(cells))
    .replace(/^[ \t]*(?:[-*_][ \t]*){3,}$/gm, '')
    .replace(/!?\[([^[\]]*)\]\([^()]*\)/g, '$1')
    .replace(MARKERS, '')
    .replace(/(?<!\\)(?:\*\*|__|~~|`+)/g, '')
    .replace(/(?<![\\\p{L}\p{N}])[*_]|(?<!\\)[*_](?![\p{L}\p{N}])/gu, '')
    .replace(/\\(?=[^\p{L}\p{N}\s])/gu, '')
    .trim()

const tableRowToText = (cells: string) => {
  const words = cells.split('|').map((cell) => cell.trim())
  return words.filter(Boolean).join(', ')
}

/** Returns whether a line is a heading. People also write headings as a line that is completely bold. */
export const isHeading = (markdown: string) => /^[ \t]*(?:#{1,6}\s|\*\*[^*]+\*\*:?\s*$)/.test(markdown)
export const isListItem = (markdown: string) => LIST_ITEM.test(markdown)
