/**
 * What a user picked from the journal for the AI to read stands in their message as an ordinary Markdown link to a host that
 * can never exist:
 *
 *     What changed since [the lake](https://context.orvale.invalid/moment/9b1c…)?
 *
 * Such links are stored and synced, so neither the prefix nor the form may change.
 */

import type { Nodes } from 'mdast'
import { DAY_KEY_PATTERN, type DayKey } from './day-key.ts'
import { readMarkdown } from './markdown/read-markdown.ts'
import { momentMarkdownToPlainText } from './moment-markdown.ts'

export const REFLECTION_CONTEXT_LINK_PREFIX = 'https://context.orvale.invalid/'

/** Different ones that a message may link to. */
export const MAX_REFLECTION_CONTEXT_SOURCES = 6

/** What a link leads to. Of another reflection it is one message, with the question or answer that belongs to it. */
export type ReflectionContextLink =
  | { kind: 'moment' | 'thread'; id: string }
  | { kind: 'entry'; id: string; date: DayKey }
  | { kind: 'reflection'; id: string; messageId: string }

export interface FoundReflectionContextLink {
  href: string
  source: ReflectionContextLink
  /** The words that a reader sees. */
  label: string
  /** Where the whole link stands in the text. */
  start: number
  end: number
}

const ID_PATTERN = /^[A-Za-z0-9_-]{1,64}$/

export function createReflectionContextHref(source: ReflectionContextLink): string {
  const path = [source.kind, source.id]
  if (source.kind === 'entry') path.push(source.date)
  if (source.kind === 'reflection') path.push(source.messageId)
  return REFLECTION_CONTEXT_LINK_PREFIX + path.join('/')
}

/** Null for any other link, and for one that is not exactly as we write it. */
export function parseReflectionContextHref(href: string): ReflectionContextLink | null {
  if (!href.startsWith(REFLECTION_CONTEXT_LINK_PREFIX)) return null
  const [kind, id = '', anchor, ...rest] = href.slice(REFLECTION_CONTEXT_LINK_PREFIX.length).split('/')
  if (!ID_PATTERN.test(id) || rest.length > 0) return null
  if (anchor === undefined) return kind === 'moment' || kind === 'thread' ? { kind, id } : null
  if (kind === 'entry' && DAY_KEY_PATTERN.test(anchor)) return { kind, id, date: anchor }
  if (kind === 'reflection' && ID_PATTERN.test(anchor)) return { kind, id, messageId: anchor }
  return null
}

/** In the order of the text. One that leads to the same source again is found again. */
export function getReflectionContextLinks(markdown: string): FoundReflectionContextLink[] {
  if (!markdown.includes(REFLECTION_CONTEXT_LINK_PREFIX)) return []
  const found: FoundReflectionContextLink[] = []
  const visit = (node: Nodes): void => {
    const source = node.type === 'link' ? parseReflectionContextHref(node.url) : null
    const [start, end] = [node.position?.start.offset, node.position?.end.offset]
    if (node.type === 'link' && source && start !== undefined && end !== undefined) {
      found.push({ href: node.url, source, label: momentMarkdownToPlainText(markdown.slice(start, end)), start, end })
    } else if ('children' in node) for (const child of node.children) visit(child)
  }
  try {
    visit(readMarkdown(markdown))
  } catch {
    return [] // nested too deeply to be read
  }
  return found
}

/** The same Markdown with each of these links reduced to its words, followed by its source's number if it has one. */
export function stripReflectionContextLinks(markdown: string, numbers?: ReadonlyMap<string, number>): string {
  return getReflectionContextLinks(markdown).reduceRight((text, { href, label, start, end }) => {
    const number = numbers?.get(href)
    const words = label.replace(/[\\[\]*_`~#>]/g, '\\$&')
    return text.slice(0, start) + words + (number ? ` (selected context ${number})` : '') + text.slice(end)
  }, markdown)
}
