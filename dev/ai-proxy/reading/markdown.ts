import { MONTH_NAMES } from './dates.ts'

/** What an item of a list begins with. "24. Dezember" and "3. 5." are dates. */
const MARKER = String.raw`[ \t]*(?:[-*+]|\d+[.)](?![ \t]+(?:(?:${MONTH_NAMES})\b|\d+\.)))[ \t]+`
const LIST_ITEM = new RegExp(`^${MARKER}`, 'i')
const MARKERS = new RegExp(String.raw`^(?:${MARKER}(?:\[[ xX]\][ \t]+)?|[ \t]*(?:#{1,6}|>)[ \t]+)`, 'gim')

/** The words of a piece of Markdown as a reader sees them, without the signs around them. */
export const plainText = (markdown: string) =>
  markdown
    .replace(/^\|(?:[ \t]*:?-+:?[ \t]*\|)+[ \t]*$\n?/gm, '')
    .replace(/^\|(.*)\|[ \t]*$/gm, (_row, cells: string) => wordsOfRow(cells))
    .replace(/^[ \t]*(?:[-*_][ \t]*){3,}$/gm, '')
    .replace(/!?\[([^[\]]*)\]\([^()]*\)/g, '$1')
    .replace(MARKERS, '')
    .replace(/(?<!\\)(?:\*\*|__|~~|`+)/g, '')
    .replace(/(?<![\\\p{L}\p{N}])[*_]|(?<!\\)[*_](?![\p{L}\p{N}])/gu, '')
    .replace(/\\(?=[^\p{L}\p{N}\s])/gu, '')
    .trim()

const wordsOfRow = (cells: string) => {
  const words = cells.split('|').map((cell) => cell.trim())
  return words.filter(Boolean).join(', ')
}

/** A line that is bold from end to end is meant as one too. */
export const isHeading = (markdown: string) => /^[ \t]*(?:#{1,6}\s|\*\*[^*]+\*\*:?\s*$)/.test(markdown)
export const isListItem = (markdown: string) => LIST_ITEM.test(markdown)
