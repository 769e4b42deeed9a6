/**
 * Adds links to threads to the text of a moment. The AI chooses the linked words in one of two ways:
 *
 * - While it writes the text, with markers such as "[[T1|my sister]]". "T1" is the first thread of the moment.
 * - In a later step, by choosing words of the finished text.
 */

import type { Nodes } from 'mdast'
import { parseMarkdown } from './markdown/parse-markdown.ts'
import { createMomentThreadLink, findLinkedThreadIds } from './moment-thread-links.ts'

const THREAD_REFERENCE_KEY_PATTERN = /^T[1-9]\d*$/
const THREAD_REFERENCE_MARKER_KEY_PATTERN = /^T\d+$/

const MARKER_START = String.raw`\[\[\s*(T\d+(?:\s*,\s*T\d+)*)\s*`
const THREAD_REFERENCE_MARKER_PATTERN = new RegExp(String.raw`${MARKER_START}\|([^\r\n]*?)\]\]`, 'g')
const STANDALONE_THREAD_REFERENCE_MARKER_PATTERN = new RegExp(String.raw`${MARKER_START}\]\]`, 'g')
/** Matches an incomplete marker at the end of a text, such as "[[T1|my sis". */
const INCOMPLETE_THREAD_REFERENCE_MARKER_PATTERN = new RegExp(String.raw`${MARKER_START}\|((?:(?!\]\])[^\r\n])*)$`)

/** A range of characters in a text. `end` is the position after the last character. */
export interface TextRange {
  start: number
  end: number
}

interface SanitizedAnnotations {
  content: string
  /** The keys in the text, in the order of their first use. */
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

/** Replaces each marker, such as "[[T1|my sister]]", with the words in it ("my sister"). */
export function threadReferenceSyntaxToPlainText(text: string): string {
  return text
    .replace(THREAD_REFERENCE_MARKER_PATTERN, '$2')
    .replace(STANDALONE_THREAD_REFERENCE_MARKER_PATTERN, '')
    .replace(INCOMPLETE_THREAD_REFERENCE_MARKER_PATTERN, '$2')
}

/** Gives each thread a short key, such as "T1". In markers, it stands for the thread that a piece of text refers to. */
export function buildMomentThreadReferences(threadRefs: string[]): { key: string; name: string }[] {
  return threadRefs.map((name, index) => ({ key: `T${index + 1}`, name }))
}

/** Keeps only the first marker for each thread. Other markers and invalid ones are reduced to their words. */
export function sanitizeMomentThreadAnnotations(content: string, allowedKeys: string[]): SanitizedAnnotations {
  const allowedThreadKeys = allowedKeys.filter((key) => THREAD_REFERENCE_KEY_PATTERN.test(key))
  const usedKeys = new Set<string>()
  let invalidMarkerCount = 0
  let duplicateKeyCount = 0

  const keepValidKeys = (keysInMarker: string[]): string[] => {
    const newKeys = [...new Set(keysInMarker)].filter((key) => !usedKeys.has(key))
    const validKeys = newKeys.filter((key) => allowedThreadKeys.includes(key))
    duplicateKeyCount += keysInMarker.length - newKeys.length
    invalidMarkerCount += newKeys.length - validKeys.length
    for (const key of validKeys) usedKeys.add(key)
    return validKeys
  }
  const reduceInvalidMarker = (words: string): string => {
    invalidMarkerCount++
    return words
  }
  const sanitized = content
    .replace(THREAD_REFERENCE_MARKER_PATTERN, (_marker, keys: string, anchor: string) => {
      const isAnchorValid = anchor.trim() && !anchor.includes('[[')
      if (!isAnchorValid) return reduceInvalidMarker(threadReferenceSyntaxToPlainText(anchor))
      const validKeys = keepValidKeys(parseMarkerKeys(keys))
      return validKeys.length > 0 ? `[[${validKeys.join(',')}|${anchor}]]` : anchor
    })
    .replace(STANDALONE_THREAD_REFERENCE_MARKER_PATTERN, () => reduceInvalidMarker(''))
    .replace(INCOMPLETE_THREAD_REFERENCE_MARKER_PATTERN, (_marker, _keys, anchor: string) =>
      reduceInvalidMarker(anchor),
    )
  return {
    content: sanitized,
    referencedKeys: [...usedKeys],
    missingKeys: allowedThreadKeys.filter((key) => !usedKeys.has(key)),
    invalidMarkerCount,
    duplicateKeyCount,
  }
}

/** Converts the AI's markers for threads, such as "[[T1|my sister]]", to links to these threads. */
export function materializeMomentThreadAnnotations(content: string, threadIdsByKey: Map<string, string>): string {
  const { content: contentWithMarkers } = sanitizeMomentThreadAnnotations(content, [...threadIdsByKey.keys()])
  if (!contentWithMarkers.includes('[[')) return contentWithMarkers
  const unlinkableRanges = findNodeRanges(contentWithMarkers, cannotContainLinks)
  return contentWithMarkers.replace(
    THREAD_REFERENCE_MARKER_PATTERN,
    (marker, keys: string, anchor: string, start: number) => {
      const range = { start, end: start + marker.length }
      if (unlinkableRanges.some((node) => rangesOverlap(node, range))) return anchor
      const threadIds = parseMarkerKeys(keys).flatMap((key) => threadIdsByKey.get(key) ?? [])
      return createMomentThreadLink(anchor, threadIds)
    },
  )
}

/** Returns every occurrence of the given words. Returns none if the words contain a line break, "[[" or "]]". */
export function findTextRanges(content: string, anchor: string): TextRange[] {
  const words = anchor.trim()
  if (!words || /[\n\r]|\[\[|\]\]/.test(words)) return []
  const ranges: TextRange[] = []
  for (let start = content.indexOf(words); start >= 0; start = content.indexOf(words, start + words.length)) {
    ranges.push({ start, end: start + words.length })
  }
  return ranges
}

export function rangesOverlap(a: TextRange, b: TextRange): boolean {
  return a.start < b.end && b.start < a.end
}

/**
 * Turns the first occurrence of each candidate's `anchorText` into a link to its thread. Only plain text can become a
 * link, not text in links, images or code. Candidates that can't be linked are counted.
 */
export function applyMaterializedMomentThreadAnnotationCandidates(
  content: string,
  candidates: { threadId: string; anchorText: string }[],
): { content: string; invalidAnnotationCount: number; duplicateThreadIdCount: number } {
  const linkedIds = new Set(findLinkedThreadIds(content))
  const plainTextRanges = findNodeRanges(
    content,
    ({ type }, parents) => type === 'text' && !parents.some(cannotContainLinks),
  )
  const newLinks: TextLink[] = []
  let invalidAnnotationCount = 0
  let duplicateThreadIdCount = 0

  const canBecomeLink = (range: TextRange) => {
    const isPlainText = plainTextRanges.some(({ start, end }) => start <= range.start && range.end <= end)
    const isAfterExclamationMark = content.charAt(range.start - 1) === '!' // "!" and a link would become an image
    return isPlainText && !isAfterExclamationMark && !newLinks.some((link) => rangesOverlap(link, range))
  }
  for (const { threadId, anchorText } of candidates) {
    if (linkedIds.has(threadId)) {
      duplicateThreadIdCount++
      continue
    }
    const range = findTextRanges(content, anchorText).find(canBecomeLink)
    if (!range) {
      invalidAnnotationCount++
      continue
    }
    newLinks.push({ ...range, link: createMomentThreadLink(content.slice(range.start, range.end), [threadId]) })
    linkedIds.add(threadId)
  }

  return { content: insertLinks(content, newLinks), invalidAnnotationCount, duplicateThreadIdCount }
}

/** The Markdown of a link, and the range of the text that it replaces. */
interface TextLink extends TextRange {
  link: string
}

function insertLinks(text: string, links: TextLink[]): string {
  let linkedText = text
  // Insert the last link first, so that the positions of the others stay correct.
  for (const { start, end, link } of links.toSorted((a, b) => b.start - a.start)) {
    linkedText = linkedText.slice(0, start) + link + linkedText.slice(end)
  }
  return linkedText
}

const cannotContainLinks = ({ type }: Nodes) => ['link', 'image', 'inlineCode', 'code'].includes(type)

/**
 * Returns the positions of all Markdown nodes that match. If blocks are nested too deeply, the parser fails, and the
 * list is empty.
 */
function findNodeRanges(markdown: string, isMatch: (node: Nodes, parents: Nodes[]) => boolean): TextRange[] {
  const ranges: TextRange[] = []
  const visit = (node: Nodes, parents: Nodes[]) => {
    const { start, end } = node.position ?? {}
    if (start?.offset !== undefined && end?.offset !== undefined && isMatch(node, parents)) {
      ranges.push({ start: start.offset, end: end.offset })
    }
    if ('children' in node) for (const child of node.children) visit(child, [...parents, node])
  }
  try {
    visit(parseMarkdown(markdown), [])
  } catch {
    return []
  }
  return ranges
}
