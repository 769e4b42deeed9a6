/**
 * Where a moment's text gets its thread links. They come from markers that the text was handed over with, "[[T1|my
 * sister]]", whose keys count the moment's own threads, or from words that were chosen in the finished text.
 */

import type { Nodes } from 'mdast'
import { readMarkdown } from './markdown/read-markdown.ts'
import { createMomentThreadLink, findLinkedThreadIds } from './moment-thread-links.ts'

const THREAD_REFERENCE_KEY_PATTERN = /^T[1-9]\d*$/
const THREAD_REFERENCE_MARKER_KEY_PATTERN = /^T\d+$/

const KEYS = String.raw`\[\[\s*(T\d+(?:\s*,\s*T\d+)*)\s*`
const THREAD_REFERENCE_MARKER_PATTERN = new RegExp(String.raw`${KEYS}\|([^\r\n]*?)\]\]`, 'g')
const STANDALONE_THREAD_REFERENCE_MARKER_PATTERN = new RegExp(String.raw`${KEYS}\]\]`, 'g')
/** Where the text breaks off. */
const INCOMPLETE_THREAD_REFERENCE_MARKER_PATTERN = new RegExp(String.raw`${KEYS}\|((?:(?!\]\])[^\r\n])*)$`)

/** Offsets into a text; the end is the first that no longer belongs to it. */
export interface TextRange {
  start: number
  end: number
}

interface SanitizedAnnotations {
  content: string
  /** In order of first use. */
  referencedKeys: string[]
  missingKeys: string[]
  invalidMarkerCount: number
  duplicateKeyCount: number
}

export function parseMarkerKeys(keys: string): string[] {
  return keys
    .split(',')
    .map((key) => key.trim())
    .filter((key) => THREAD_REFERENCE_MARKER_KEY_PATTERN.test(key))
}

/** The text as a reader should see it who knows nothing of markers. */
export function threadReferenceSyntaxToPlainText(text: string): string {
  return text
    .replace(THREAD_REFERENCE_MARKER_PATTERN, '$2')
    .replace(STANDALONE_THREAD_REFERENCE_MARKER_PATTERN, '')
    .replace(INCOMPLETE_THREAD_REFERENCE_MARKER_PATTERN, '$2')
}

/** The key of each related thread is its place in their list. */
export function buildMomentThreadReferences(threadRefs: string[]): { key: string; name: string }[] {
  return threadRefs.map((name, index) => ({ key: `T${index + 1}`, name }))
}

/** Each thread keeps its first marker only, and what can't be a marker becomes plain words. */
export function sanitizeMomentThreadAnnotations(content: string, allowedKeys: string[]): SanitizedAnnotations {
  const allowed = allowedKeys.filter((key) => THREAD_REFERENCE_KEY_PATTERN.test(key))
  const used = new Set<string>()
  let invalidMarkerCount = 0
  let duplicateKeyCount = 0

  const retain = (keys: string): string[] => {
    const seen = new Set<string>()
    return parseMarkerKeys(keys).filter((key) => {
      const isRepeated = seen.has(key)
      seen.add(key)
      if (!isRepeated && !allowed.includes(key)) invalidMarkerCount++
      else if (isRepeated || used.has(key)) duplicateKeyCount++
      else return used.add(key)
      return false
    })
  }
  const sanitized = content
    .replace(THREAD_REFERENCE_MARKER_PATTERN, (_marker, keys: string, anchor: string) => {
      if (!anchor.trim() || anchor.includes('[[')) {
        invalidMarkerCount++
        return threadReferenceSyntaxToPlainText(anchor)
      }
      const retained = retain(keys)
      return retained.length > 0 ? `[[${retained}|${anchor}]]` : anchor
    })
    .replace(STANDALONE_THREAD_REFERENCE_MARKER_PATTERN, () => {
      invalidMarkerCount++
      return ''
    })
    .replace(INCOMPLETE_THREAD_REFERENCE_MARKER_PATTERN, (_marker, _keys, anchor: string) => {
      invalidMarkerCount++
      return anchor
    })
  return {
    content: sanitized,
    referencedKeys: [...used],
    missingKeys: allowed.filter((key) => !used.has(key)),
    invalidMarkerCount,
    duplicateKeyCount,
  }
}

/** Turns the markers of a text into links to the threads behind their keys. */
export function materializeMomentThreadAnnotations(content: string, threadIdsByKey: Map<string, string>): string {
  const { content: marked } = sanitizeMomentThreadAnnotations(content, [...threadIdsByKey.keys()])
  if (!marked.includes('[[')) return marked
  const closed = findNodes(marked, isClosedToLinks)
  return marked.replace(THREAD_REFERENCE_MARKER_PATTERN, (marker, keys: string, anchor: string, start: number) => {
    const range = { start, end: start + marker.length }
    if (closed.some((node) => rangesOverlap(node, range))) return anchor
    const threadIds = parseMarkerKeys(keys).flatMap((key) => threadIdsByKey.get(key) ?? [])
    return createMomentThreadLink(anchor, threadIds)
  })
}

/** Every occurrence of exactly these words. Words across lines, or with brackets of a marker, have none. */
export function findTextRanges(content: string, anchor: string): TextRange[] {
  const words = anchor.trim()
  if (!words || /[\n\r]|\[\[|\]\]/.test(words)) return []
  const ranges: TextRange[] = []
  for (let start = content.indexOf(words); start >= 0; start = content.indexOf(words, start + words.length)) {
    ranges.push({ start, end: start + words.length })
  }
  return ranges
}

export function rangesOverlap(one: TextRange, other: TextRange): boolean {
  return one.start < other.end && other.start < one.end
}

/**
 * Links each thread where its words first stand as plain text, outside of links, images and code. Words that nowhere do
 * are left out and counted.
 */
export function applyMaterializedMomentThreadAnnotationCandidates(
  content: string,
  candidates: { threadId: string; anchorText: string }[],
): { content: string; invalidAnnotationCount: number; duplicateThreadIdCount: number } {
  const linked = new Set(findLinkedThreadIds(content))
  const open = findNodes(content, ({ type }, parents) => type === 'text' && !parents.some(isClosedToLinks))
  const placed: (TextRange & { link: string })[] = []
  let invalidAnnotationCount = 0
  let duplicateThreadIdCount = 0
  for (const { threadId, anchorText } of candidates) {
    const range = findTextRanges(content, anchorText).find(
      (words) =>
        content.charAt(words.start - 1) !== '!' && // there a link would be a picture
        open.some(({ start, end }) => start <= words.start && words.end <= end) &&
        !placed.some((other) => rangesOverlap(other, words)),
    )
    if (linked.has(threadId)) duplicateThreadIdCount++
    else if (!range) invalidAnnotationCount++
    else {
      placed.push({ ...range, link: createMomentThreadLink(content.slice(range.start, range.end), [threadId]) })
      linked.add(threadId)
    }
  }
  placed.sort((one, other) => other.start - one.start) // from the end, so that earlier offsets stay right
  const linkedContent = placed.reduce(
    (text, { start, end, link }) => text.slice(0, start) + link + text.slice(end),
    content,
  )
  return { content: linkedContent, invalidAnnotationCount, duplicateThreadIdCount }
}

const isClosedToLinks = ({ type }: Nodes) => ['link', 'image', 'inlineCode', 'code'].includes(type)

/** Where the nodes stand that are wanted. What is nested too deeply to be read has none. */
function findNodes(markdown: string, isWanted: (node: Nodes, parents: Nodes[]) => boolean): TextRange[] {
  const ranges: TextRange[] = []
  const visit = (node: Nodes, parents: Nodes[]) => {
    const { start, end } = node.position ?? {}
    if (start?.offset !== undefined && end?.offset !== undefined && isWanted(node, parents)) {
      ranges.push({ start: start.offset, end: end.offset })
    }
    if ('children' in node) for (const child of node.children) visit(child, [...parents, node])
  }
  try {
    visit(readMarkdown(markdown), [])
  } catch {
    return []
  }
  return ranges
}
