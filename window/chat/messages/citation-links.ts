/**
 * The sources of a reply or a chapter, as links that the Markdown reader understands. They are made for the screen alone and
 * stored nowhere.
 */

import type { Nodes } from 'mdast'
import {
  CITATION_LINK_PATTERN,
  citationContentToPlainText,
  keepFirstCitationLinkPerKey,
  LEGACY_CITATION_ANCHOR_PATTERN,
  LEGACY_CITATION_MARKER_PATTERN,
  stripUnresolvedCitationMarkers,
} from '#shared/citation-markers.ts'
import type { ReflectionCitation } from '#shared/citations.ts'
import { removeEscapes } from '#shared/markdown/escapes.ts'
import { readMarkdown } from '#shared/markdown/read-markdown.ts'
import { isHttpLink } from '../../ui/markdown-parts.tsx'
import type { SourceTarget } from '../source-links.tsx'

export const CITATION_LINK_PREFIX = 'https://citation.orvale.invalid/'

export function citationMarkersToLinks(content: string, citations: ReflectionCitation[]): string {
  const marked = stripUnresolvedCitationMarkers(keepFirstCitationLinkPerKey(content), citations)
  const link = (anchor: string, key: string) => `[${escapeCitationLabel(anchor)}](${CITATION_LINK_PREFIX}${key})`
  const linked = marked
    .replace(CITATION_LINK_PATTERN, (_marker, anchor: string, key: string) => link(anchor, key))
    .replace(LEGACY_CITATION_ANCHOR_PATTERN, (_marker, key: string, anchor: string) => link(anchor, key))
    .replace(LEGACY_CITATION_MARKER_PATTERN, '')
  return flattenLoops(normalizeHeadingMarkers(linked))
}

/** The words of a source are shown as they are. A model may have copied them with the backslashes that they are stored with. */
export const escapeCitationLabel = (text: string) => removeEscapes(text).replace(/[\\[\]*_`~]/g, '\\$&')

/** Some models put a hard space behind the marks of a heading, which then is none. */
const normalizeHeadingMarkers = (text: string) => text.replace(/^( {0,3}#{1,6})[\u00a0\u2007\u202f]+/gm, '$1 ')

/**
 * A model that falls into a loop may begin a line with thousands of them. Each would be a quotation or a list within the one
 * before, so deep that the page with this reply could never be drawn again.
 */
const LOOP_OF_MARKERS = /^(?:[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])(?=[ \t]))){100,}/gm
const flattenLoops = (text: string) => text.replace(LOOP_OF_MARKERS, (markers) => markers.replace(/[^\s\d]/g, '\\$&'))

/** What a source opens; nothing for a day without a date. */
export function citationSourceTarget({ type, id, entryDate, date }: ReflectionCitation): SourceTarget | null {
  if (type === 'thread') return { kind: type, id }
  const day = entryDate ?? date
  if (type === 'moment') return { kind: type, id, date: day }
  return day ? { kind: type, id, date: day } : null
}

/** Moments as older replies linked to them. */
export function parseLegacyMomentLink(href: string): SourceTarget | null {
  if (!URL.canParse(href)) return null
  const { protocol, hostname, pathname } = new URL(href)
  const [, path = ''] = /^\/moment\/([^/]+)\/?$/.exec(pathname) ?? []
  if (!/^https?:$/.test(protocol) || hostname !== 'journal') return null
  try {
    const id = decodeURIComponent(path).trim()
    return id ? { kind: 'moment', id } : null
  } catch {
    return null
  }
}

/**
 * An address that a model wrote can carry words of the journal away, and would look like a source. So it is shown behind its
 * words, and never opens.
 */
export function shownAddress(href: string, words: unknown): string {
  if (!isHttpLink(href) || parseLegacyMomentLink(href)) return ''
  // A bare address is its own text, but for letters such as "ä", which a link encodes.
  const isBare =
    typeof words === 'string' &&
    (href.endsWith(words) || (URL.canParse(words) && new URL(words).href === new URL(href).href))
  return isBare ? '' : ` (${href})`
}

/** A reply for the clipboard: still Markdown, but without its sources, and with its addresses as it shows them. */
export function replyCopyText(content: string, citations: ReflectionCitation[]): string {
  return withoutLinks(flattenLoops(citationContentToPlainText(stripUnresolvedCitationMarkers(content, citations))))
}

const MAX_NESTED_LINKS = 10

interface Replacement {
  start: number
  end: number
  text: string
}

/** In a day that it is pasted into, a link would open with a click, whatever its words say. */
function withoutLinks(markdown: string, depth = 0): string {
  // A loop of a model, which would take minutes.
  if (depth === MAX_NESTED_LINKS) return breakLinks(markdown)
  const links: Replacement[] = []
  const others: Replacement[] = []
  const visit = (node: Nodes): void => {
    const [start = 0, end = 0] = [node.position?.start.offset, node.position?.end.offset]
    if (node.type === 'image') links.push({ start, end, text: escapeCitationLabel(node.alt ?? '') })
    else if (node.type === 'link' && /[[<]/.test(markdown.charAt(start))) {
      const words = markdown.slice(start + 1, node.children.at(-1)?.position?.end.offset ?? start + 1)
      const address = node.url.replace(/[\s<>[\]\\`|]/g, encodeURIComponent)
      links.push({ start, end, text: words + shownAddress(address, words) })
    } else if (node.type === 'text' || (node.type === 'code' && /\s/.test(markdown.charAt(start)))) {
      // No link here, but maybe for the editor kit, which also knows no code that is only indented.
      others.push({ start, end, text: breakLinks(markdown.slice(start, end)) })
    } else if ('children' in node) for (const child of node.children) visit(child)
  }
  visit(readMarkdown(markdown))
  // Brackets around a link are none themselves until it is gone.
  return links.length > 0 ? withoutLinks(replace(markdown, links), depth + 1) : replace(markdown, others)
}

const breakLinks = (text: string) => text.replaceAll('](', '] (')

/** The parts stand in their order. */
function replace(text: string, parts: Replacement[]): string {
  let done = 0
  const pieces = parts.map((part) => {
    const kept = text.slice(done, part.start)
    done = part.end
    return kept + part.text
  })
  return pieces.join('') + text.slice(done)
}
