/** Finds a name in a Markdown text. The name must be a separate word, and must not be in code, a link or a citation. */

import { LINK_START_PATTERN } from '#shared/citation-markers.ts'
import type { TextRange } from '#shared/highlight.ts'

/** Matches inline Markdown links, including citations such as `[the lake](citation:S3)`. */
const LINK = new RegExp(String.raw`${LINK_START_PATTERN}[^\]\r\n]+\]\([^)]+\)`, 'g')
const CODE_BLOCK = /```[\s\S]*?```/g
const INLINE_CODE = /`[^`\r\n]*`/g
const LEGACY_CITATION = /\[\[S\d.*?\]\]/g
const PROTECTED_MARKDOWN = [CODE_BLOCK, INLINE_CODE, LEGACY_CITATION, LINK]

export function findFirstPlainName(text: string, name: string): number | null {
  let protectedRanges: TextRange[] | undefined
  let start = text.indexOf(name)
  while (start !== -1) {
    const end = start + name.length
    protectedRanges ??= getProtectedMarkdownRanges(text)
    const isProtected = protectedRanges.some((range) => start < range.end && end > range.start)
    const isSeparateWord = !isInsideWord(text, start) && !isInsideWord(text, end)
    if (isSeparateWord && !isProtected) return start
    start = text.indexOf(name, end)
  }
  return null
}

function getProtectedMarkdownRanges(text: string): TextRange[] {
  const ranges: TextRange[] = []
  for (const pattern of PROTECTED_MARKDOWN) {
    for (const { 0: match, index } of text.matchAll(pattern)) ranges.push({ start: index, end: index + match.length })
  }
  return ranges
}

/** Returns whether the characters before and after this position belong to the same word. */
function isInsideWord(text: string, index: number): boolean {
  // A letter consists of at most two UTF-16 units.
  const before = text.slice(Math.max(0, index - 2), index)
  const after = text.slice(index, index + 2)
  return /[\p{L}\p{N}_]$/u.test(before) && /^[\p{L}\p{N}_]/u.test(after)
}
