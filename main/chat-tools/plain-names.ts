/** Finds a name in a Markdown text where it is a separate word, outside of code, links and citations. */

import { OPEN_BRACKET } from '#shared/citation-markers.ts'

const LINK = new RegExp(String.raw`${OPEN_BRACKET}[^\]\r\n]+\]\([^)]+\)`, 'g')
const PROTECTED_MARKDOWN = [/```[\s\S]*?```/g, /`[^`\r\n]*`/g, /\[\[S\d.*?\]\]/g, LINK]

export function findFirstPlainName(text: string, name: string): number | null {
  let ranges: [number, number][] | undefined
  for (let start = text.indexOf(name); start !== -1; start = text.indexOf(name, start + name.length)) {
    const end = start + name.length
    ranges ??= getProtectedMarkdownRanges(text)
    const isProtected = ranges.some(([from, to]) => start < to && end > from)
    if (!isProtected && !isInsideWord(text, start) && !isInsideWord(text, end)) return start
  }
  return null
}

function getProtectedMarkdownRanges(text: string): [number, number][] {
  return PROTECTED_MARKDOWN.flatMap((pattern) =>
    [...text.matchAll(pattern)].map(({ 0: { length }, index }): [number, number] => [index, index + length]),
  )
}

/** Returns whether the characters before and after this position belong to the same word. */
function isInsideWord(text: string, index: number): boolean {
  return (
    /[\p{L}\p{N}_]$/u.test(text.slice(Math.max(0, index - 2), index)) &&
    /^[\p{L}\p{N}_]/u.test(text.slice(index, index + 2))
  )
}
