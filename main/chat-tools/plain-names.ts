/** Where a name stands in a text as a word of its own, outside code, links and citation markers. */

import { OPEN_BRACKET } from '#shared/citation-markers.ts'

const LINK = new RegExp(String.raw`${OPEN_BRACKET}[^\]\r\n]+\]\([^)]+\)`, 'g')
const PROTECTED_MARKDOWN = [/```[\s\S]*?```/g, /`[^`\r\n]*`/g, /\[\[S\d.*?\]\]/g, LINK]

export function findFirstPlainName(text: string, name: string): number | null {
  let ranges: [number, number][] | undefined
  for (let at = text.indexOf(name); at !== -1; at = text.indexOf(name, at + name.length)) {
    const end = at + name.length
    ranges ??= getProtectedMarkdownRanges(text)
    const isProtected = ranges.some(([from, to]) => at < to && end > from)
    if (!isProtected && !continuesWord(text, at) && !continuesWord(text, end)) return at
  }
  return null
}

function getProtectedMarkdownRanges(text: string): [number, number][] {
  return PROTECTED_MARKDOWN.flatMap((pattern) =>
    [...text.matchAll(pattern)].map(({ 0: { length }, index }): [number, number] => [index, index + length]),
  )
}

/** Whether the characters on both sides of a place belong to one word. */
function continuesWord(text: string, at: number): boolean {
  return /[\p{L}\p{N}_]$/u.test(text.slice(Math.max(0, at - 2), at)) && /^[\p{L}\p{N}_]/u.test(text.slice(at, at + 2))
}
