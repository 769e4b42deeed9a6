import { MONTH_NAMES } from './dates.ts'

const DATE_AFTER_NUMBER = String.raw`[ \t]+(?:(?:${MONTH_NAMES})\b|\d+\.)`
/** Matches the marker at the beginning of a list item. "24. Dezember" and "3. 5." are dates, and not markers. */
const LIST_MARKER = String.raw`[ \t]*(?:[-*+]|\d+[.)](?!${DATE_AFTER_NUMBER}))[ \t]+`
const CHECKBOX = String.raw`\[[ xX]\][ \t]+`
const HEADING_OR_QUOTE_MARKER = String.raw`[ \t]*(?:#{1,6}|>)[ \t]+`

const LIST_ITEM = new RegExp(`^${LIST_MARKER}`, 'i')
const LINE_MARKERS = new RegExp(`^(?:${LIST_MARKER}(?:${CHECKBOX})?|${HEADING_OR_QUOTE_MARKER})`, 'gim')
const TABLE_SEPARATOR_LINE = /^\|(?:[ \t]*:?-+:?[ \t]*\|)+[ \t]*$\n?/gm
const TABLE_ROW = /^\|(.*)\|[ \t]*$/gm
const HORIZONTAL_LINE = /^[ \t]*(?:[-*_][ \t]*){3,}$/gm
const LINK_OR_IMAGE = /!?\[([^[\]]*)\]\([^()]*\)/g
const BOLD_STRIKE_OR_CODE = /(?<!\\)(?:\*\*|__|~~|`+)/g
/** Matches "*" and "_" only at the edge of a word. Within a word, as in "snake_case", they are text. */
const ITALIC = /(?<![\\\p{L}\p{N}])[*_]|(?<!\\)[*_](?![\p{L}\p{N}])/gu
const ESCAPING_BACKSLASH = /\\(?=[^\p{L}\p{N}\s])/gu

/** Returns the text that a reader of Markdown sees, without the syntax characters. */
export const markdownToText = (markdown: string) =>
  markdown
    .replace(TABLE_SEPARATOR_LINE, '')
    .replace(TABLE_ROW, (_row, cells: string) => joinCells(cells))
    .replace(HORIZONTAL_LINE, '')
    .replace(LINK_OR_IMAGE, '$1')
    .replace(LINE_MARKERS, '')
    .replace(BOLD_STRIKE_OR_CODE, '')
    .replace(ITALIC, '')
    .replace(ESCAPING_BACKSLASH, '')
    .trim()

const joinCells = (tableRow: string) =>
  tableRow
    .split('|')
    .map((cell) => cell.trim())
    .filter(Boolean)
    .join(', ')

/** Returns whether a line is a heading. Completely bold lines count, too, because many people use them as headings. */
export const isHeading = (markdown: string) => /^[ \t]*(?:#{1,6}\s|\*\*[^*]+\*\*:?\s*$)/.test(markdown)
export const isListItem = (markdown: string) => LIST_ITEM.test(markdown)
