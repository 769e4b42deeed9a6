/**
 * Replies and chapters cite their sources with markers such as `[the lake](citation:S1)`. To show them, the markers are
 * converted to Markdown links. These links are never stored.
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
  const contentWithMarkers = stripUnresolvedCitationMarkers(keepFirstCitationLinkPerKey(content), citations)
  const toLink = (anchor: string, key: string) => `[${escapeCitationLabel(anchor)}](${CITATION_LINK_PREFIX}${key})`
  const contentWithLinks = contentWithMarkers
    .replace(CITATION_LINK_PATTERN, (_marker, anchor: string, key: string) => toLink(anchor, key))
    .replace(LEGACY_CITATION_ANCHOR_PATTERN, (_marker, key: string, anchor: string) => toLink(anchor, key))
    .replace(LEGACY_CITATION_MARKER_PATTERN, '')
  return escapeRepeatedMarkers(normalizeHeadingMarkers(contentWithLinks))
}

/**
 * Escapes a link text, so that characters such as "*" are shown as they are. Old escapes are removed first, because the
 * AI may have copied the text from the journal together with its escapes.
 */
export const escapeCitationLabel = (text: string) => removeEscapes(text).replace(/[\\[\]*_`~]/g, '\\$&')

/** Replaces non-breaking spaces after "#" by normal ones. Some models write them, and Markdown then sees no heading. */
const normalizeHeadingMarkers = (text: string) => text.replace(/^( {0,3}#{1,6})[\u00a0\u2007\u202f]+/gm, '$1 ')

/**
 * Matches 100 or more markers of quotes and lists at the beginning of a line, such as "> > > >". A model can repeat
 * them endlessly. Each marker would nest the text one level deeper, until the page crashes whenever it shows the reply.
 */
const REPEATED_MARKERS = /^(?:[ \t]*(?:>|(?:[-+*]|\d{1,9}[.)])(?=[ \t]))){100,}/gm
const escapeRepeatedMarkers = (text: string) =>
  text.replace(REPEATED_MARKERS, (markers) => markers.replace(/[^\s\d]/g, '\\$&'))

/** Returns what a click on a source opens, or null for an entry without a date. */
export function citationSourceTarget({ type, id, entryDate, date }: ReflectionCitation): SourceTarget | null {
  if (type === 'thread') return { kind: type, id }
  const day = entryDate ?? date
  if (type === 'moment') return { kind: type, id, date: day }
  return day ? { kind: type, id, date: day } : null
}

/** Parses links such as `https://journal/moment/ID`, which older replies contain. Returns null for other links. */
export function parseLegacyMomentLink(href: string): SourceTarget | null {
  if (!URL.canParse(href)) return null
  const { protocol, hostname, pathname } = new URL(href)
  const [, encodedId = ''] = /^\/moment\/([^/]+)\/?$/.exec(pathname) ?? []
  if (!/^https?:$/.test(protocol) || hostname !== 'journal') return null
  try {
    const id = decodeURIComponent(encodedId).trim()
    return id ? { kind: 'moment', id } : null
  } catch {
    return null
  }
}

/**
 * Returns the URL of a web link in parentheses, to be shown after the link's text. Replies show web links only as text,
 * because opening one could send text from the journal to a stranger: the AI writes the URL, and can put anything into
 * it. Returns an empty text if the link's text already is the URL.
 */
export function urlAfterLinkText(href: string, linkText: unknown): string {
  if (!isHttpLink(href) || parseLegacyMomentLink(href)) return ''
  // `href` can differ from the same URL in the text, because characters such as "ä" are encoded in it.
  const isTextUrl =
    typeof linkText === 'string' &&
    (href.endsWith(linkText) || (URL.canParse(linkText) && new URL(linkText).href === new URL(href).href))
  return isTextUrl ? '' : ` (${href})`
}

/** Returns the Markdown of a reply for the clipboard, without citations, and with the URLs of links as visible text. */
export function replyCopyText(content: string, citations: ReflectionCitation[]): string {
  return replaceLinksByText(
    escapeRepeatedMarkers(citationContentToPlainText(stripUnresolvedCitationMarkers(content, citations))),
  )
}

const MAX_NESTED_LINKS = 10

interface Replacement {
  start: number
  end: number
  text: string
}

/**
 * Replaces each link by its text and its URL. If the user pastes the reply into an entry, a link would work there, and
 * its text could hide where it leads.
 */
function replaceLinksByText(markdown: string, depth = 0): string {
  // Only a model that repeats itself endlessly nests links so deeply. Replacing them all would take minutes.
  if (depth === MAX_NESTED_LINKS) return breakLinkSyntax(markdown)
  const links: Replacement[] = []
  const possibleLinks: Replacement[] = []
  const visit = (node: Nodes): void => {
    const [start = 0, end = 0] = [node.position?.start.offset, node.position?.end.offset]
    if (node.type === 'image') links.push({ start, end, text: escapeCitationLabel(node.alt ?? '') })
    else if (node.type === 'link' && /[[<]/.test(markdown.charAt(start))) {
      const linkText = markdown.slice(start + 1, node.children.at(-1)?.position?.end.offset ?? start + 1)
      const url = node.url.replace(/[\s<>[\]\\`|]/g, encodeURIComponent)
      links.push({ start, end, text: linkText + urlAfterLinkText(url, linkText) })
    } else if (node.type === 'text' || (node.type === 'code' && /\s/.test(markdown.charAt(start)))) {
      // BlockNote may find a link in this text when it is pasted. For example, it doesn't treat indented text as code.
      possibleLinks.push({ start, end, text: breakLinkSyntax(markdown.slice(start, end)) })
    } else if ('children' in node) for (const child of node.children) visit(child)
  }
  visit(readMarkdown(markdown))
  // A link can't contain another link. When the inner one has been replaced, the brackets around it may become a link.
  return links.length > 0
    ? replaceLinksByText(applyReplacements(markdown, links), depth + 1)
    : applyReplacements(markdown, possibleLinks)
}

/** Inserts a space into `[text](url)`, so that it isn't a link any more. */
const breakLinkSyntax = (text: string) => text.replaceAll('](', '] (')

/** Expects the replacements in the order of the text. */
function applyReplacements(text: string, replacements: Replacement[]): string {
  let position = 0
  const pieces = replacements.map((replacement) => {
    const unchangedText = text.slice(position, replacement.start)
    position = replacement.end
    return unchangedText + replacement.text
  })
  return pieces.join('') + text.slice(position)
}
