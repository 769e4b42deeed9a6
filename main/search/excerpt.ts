import { sliceText } from '#shared/cut-text.ts'
import { findHighlightRanges } from '#shared/highlight.ts'

const SEARCH_EXCERPT_LENGTH = 180
/** How much stands before the first word that was looked for. */
const LEAD = 56

/** A short piece of a text, on one line, that shows a word of the search if there is one. */
export function compactSearchExcerpt(text: string, term: string): string | null {
  const line = text.replace(/\s+/g, ' ').trim()
  if (line.length <= SEARCH_EXCERPT_LENGTH) return line || null
  const found = findHighlightRanges(line, term)[0]?.start ?? 0
  const start = Math.max(0, found - LEAD)
  const end = start + SEARCH_EXCERPT_LENGTH
  return `${start > 0 ? '… ' : ''}${sliceText(line, start, end).trim()}${end < line.length ? ' …' : ''}`
}
