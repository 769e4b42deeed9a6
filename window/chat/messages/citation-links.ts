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
import { removeMarkdownEscapes } from '#shared/markdown/escapes.ts'
import { parseMarkdown } from '#shared/markdown/parse-markdown.ts'
import { isHttpLink } from '../../ui/markdown-components.tsx'
import type { SourceTarget } from '../source-links.tsx'

export const CITATION_LINK_PREFIX = 'https://citation.orvale.invalid/'

export function citationMarkersToLinks(content: string, citations: ReflectionCitation[]): string {
  const contentWithMarkers = stripUnresolvedCitationMarkers(keepFirstCitationLinkPerKey(content), citations)
  const toLink = (anchor: string, key: string) => `[${escapeCitationLabel(anchor)}](${CITATION_LINK_PREFIX}${key})`
  const contentWithLinks = contentWithMarkers
    .replace(CITATION_LINK_PATTERN, (_marker, anchor: string, key: string) => toLink(anchor, key))
    .replace(LEGACY_CITATION_ANCHOR_PATTERN, (_marker, key: string, anchor: string) => toLink(anchor, key))
    .replace(LEGACY_CITATION_MARKER_PATTERN, '')
  return repairMarkdown(contentWithLinks)
}

/** Corrects what models get wrong in Markdown. */
const repairMarkdown = (text: string) => escapeRepeatedListAndQuoteMarkers(normalizeHeadingMarkers(text))

/**
 * Escapes a link text, so that characters such as "*" are shown as they are. Old escapes are removed first, because the
 * AI may have copied the text from the journal together with its escapes.
 */
export const escapeCitationLabel = (text: string) => removeMarkdownEscapes(text).replace(/[\\[\]*_`~]/g, '\\$&')

/** Matches a heading with non-breaking spaces after "#". Some models write them, and Markdown then sees no heading. */
const HEADING_WITH_WRONG_SPACES = /^( {0,3}#{1,6})[\u00a0\u2007\u202f]+/gm
const normalizeHeadingMarkers = (text: string) => text.replace(HEADING_WITH_WRONG_SPACES, '$1 ')

const LIST_MARKER = String.raw`(?:[-+*]|\d{1,9}[.)])(?=[ \t])`
/**
 * Matches 100 or more markers of quotes and lists at the beginning of a line, such as "> > > >". An AI model can repeat
 * them endlessly. Each marker nests the text one level deeper, and too many levels crash the page that shows the reply.
 */
const REPEATED_LIST_AND_QUOTE_MARKERS = new RegExp(String.raw`^(?:[ \t]*(?:>|${LIST_MARKER})){100,}`, 'gm')
const escapeRepeatedListAndQuoteMarkers = (text: string) =>
  text.replace(REPEATED_LIST_AND_QUOTE_MARKERS, (markers) => markers.replace(/[-+*>.)]/g, '\\$&'))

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
  if (!/^https?:$/.test(protocol) || hostname !== 'journal') return null
  const [, encodedId = ''] = /^\/moment\/([^/]+)\/?$/.exec(pathname) ?? []
  try {
    const id = decodeURIComponent(encodedId).trim()
    return id ? { kind: 'moment', id } : null
  } catch {
    return null
  }
}

/**
 * Returns the URL of a web link, in parentheses, to show it after the link's text. Web links in replies can't be
 * clicked, because the AI could hide text from the journal in a URL, and opening it would send that text to the
 * website. Returns an empty string if the link's text is already the URL.
 */
export function urlAfterLinkText(href: string, linkText: unknown): string {
  if (!isHttpLink(href) || parseLegacyMomentLink(href)) return ''
  // A link text such as "www.example.org" has no protocol, but the URL of the link has one.
  const isTextTheUrl = ['', 'http://', 'https://'].some((protocol) => isSameUrl(`${protocol}${linkText}`, href))
  return isTextTheUrl ? '' : ` (${href})`
}

/** Compares the encoded URLs, because characters such as "ä" are encoded in one of them and not in the other. */
const isSameUrl = (text: string, href: string) => URL.canParse(text) && new URL(text).href === new URL(href).href

/** Returns the Markdown of a reply for the clipboard, without citations, and with the URLs of links as visible text. */
export function replyCopyText(content: string, citations: ReflectionCitation[]): string {
  const contentWithoutCitations = citationContentToPlainText(stripUnresolvedCitationMarkers(content, citations))
  return replaceLinksByText(escapeRepeatedListAndQuoteMarkers(contentWithoutCitations))
}

const MAX_NESTED_LINKS = 10

/**
 * Replaces each link in a reply by its text and its URL. The user may paste the reply into an entry, where links can be
 * clicked, and the text of a link could hide where it leads.
 */
function replaceLinksByText(markdown: string): string {
  let text = markdown
  // Search several times. In `[[a](b)](c)`, the outer brackets only become a link when the inner link has been
  // replaced.
  for (let depth = 0; depth < MAX_NESTED_LINKS; depth++) {
    const textWithoutLinks = replaceNodes(text, linkToText)
    const hadNoLinks = textWithoutLinks === text
    if (hadNoLinks) return replaceNodes(text, breakLinksOfBlockNote)
    text = textWithoutLinks
  }
  // Links are only nested this deeply if the AI model repeats itself endlessly. Replacing all of them would take
  // minutes, so break the syntax of the remaining links instead.
  return breakLinkSyntax(text)
}

/** Returns the text that replaces a link or an image. For a link, this is its text with the URL in parentheses. */
function linkToText(node: Nodes, source: string): string | undefined {
  if (node.type === 'image') return escapeCitationLabel(node.alt ?? '')
  // Without brackets, the link is only a URL in the text, and can stay as it is.
  if (node.type !== 'link' || !/^[[<]/.test(source)) return undefined
  const linkStart = node.position?.start.offset ?? 0
  const textEnd = node.children.at(-1)?.position?.end.offset ?? linkStart + 1
  const linkText = source.slice(1, textEnd - linkStart)
  const encodedUrl = node.url.replace(/[\s<>[\]\\`|]/g, encodeURIComponent)
  return linkText + urlAfterLinkText(encodedUrl, linkText)
}

/**
 * BlockNote finds links where other Markdown parsers don't, for example in indented text, which it doesn't treat as
 * code. This function breaks such links, so that they don't work when the reply is pasted into an entry.
 */
function breakLinksOfBlockNote(node: Nodes, source: string): string | undefined {
  const isIndentedCode = node.type === 'code' && /^\s/.test(source)
  return node.type === 'text' || isIndentedCode ? breakLinkSyntax(source) : undefined
}

/** Inserts a space into `[text](url)`, so that it isn't a link any more. */
const breakLinkSyntax = (text: string) => text.replaceAll('](', '] (')

/**
 * Replaces parts of a Markdown text. `getReplacement` is called with each node of the syntax tree and its Markdown. If
 * it returns undefined, the node is kept, and its children are visited.
 */
function replaceNodes(markdown: string, getReplacement: (node: Nodes, source: string) => string | undefined): string {
  let result = ''
  let position = 0
  const visit = (node: Nodes): void => {
    const start = node.position?.start.offset ?? 0
    const end = node.position?.end.offset ?? 0
    const replacement = getReplacement(node, markdown.slice(start, end))
    if (replacement !== undefined) {
      result += markdown.slice(position, start) + replacement
      position = end
    } else if ('children' in node) node.children.forEach(visit)
  }
  visit(parseMarkdown(markdown))
  return result + markdown.slice(position)
}
