import { sliceText } from '#shared/cut-text.ts'
import { findHighlightRanges } from '#shared/highlight.ts'

const SEARCH_EXCERPT_LENGTH = 180
const CHARS_BEFORE_MATCH = 56

/** Returns a short part of the text in one line, with the first word that matches the search term. */
export function compactSearchExcerpt(text: string, term: string): string | null {
  const line = text.replace(/\s+/g, ' ').trim()
  if (line.length <= SEARCH_EXCERPT_LENGTH) return line || null
  const firstMatch = findHighlightRanges(line, term)[0]?.start ?? 0
  const start = Math.max(0, firstMatch - CHARS_BEFORE_MATCH)
  const end = start + SEARCH_EXCERPT_LENGTH
  const prefix = start > 0 ? '… ' : ''
  const suffix = end < line.length ? ' …' : ''
  return prefix + sliceText(line, start, end).trim() + suffix
}
