/**
 * The user can add parts of the journal to a message, so that the AI reads these parts. The message contains a Markdown
 * link for each part, to a host that can never exist on the internet:
 *
 *     What changed since [the lake](https://context.orvale.invalid/moment/9b1c…)?
 *
 * These links are stored and synced, so neither the prefix nor the format can be changed.
 */

import type { Link, Nodes } from 'mdast'
import { DAY_KEY_PATTERN, type DayKey } from './day-key.ts'
import { parseMarkdown } from './markdown/parse-markdown.ts'
import { momentMarkdownToPlainText } from './moment-markdown.ts'

export const REFLECTION_CONTEXT_LINK_PREFIX = 'https://context.orvale.invalid/'

/** The maximum number of different sources in a message. */
export const MAX_REFLECTION_CONTEXT_SOURCES = 6

/**
 * What a link in a prompt refers to. A link to another reflection refers to one of its messages. The AI reads this
 * message together with the reply to it, or with the prompt that it answers.
 */
export type ReflectionContextLink =
  | { kind: 'moment' | 'thread'; id: string }
  | { kind: 'entry'; id: string; date: DayKey }
  | { kind: 'reflection'; id: string; messageId: string }

export interface FoundReflectionContextLink {
  href: string
  source: ReflectionContextLink
  /** The text of the link without Markdown syntax. */
  label: string
  /** The position of the whole link in the text. `end` is the position after its last character. */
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

/**
 * Returns what a URL refers to. Returns null unless it has exactly the format that `createReflectionContextHref`
 * writes.
 */
export function parseReflectionContextHref(href: string): ReflectionContextLink | null {
  if (!href.startsWith(REFLECTION_CONTEXT_LINK_PREFIX)) return null
  const [kind, id = '', dateOrMessageId, ...rest] = href.slice(REFLECTION_CONTEXT_LINK_PREFIX.length).split('/')
  if (!ID_PATTERN.test(id) || rest.length > 0) return null
  if (dateOrMessageId === undefined) return kind === 'moment' || kind === 'thread' ? { kind, id } : null
  if (kind === 'entry' && DAY_KEY_PATTERN.test(dateOrMessageId)) return { kind, id, date: dateOrMessageId }
  if (kind === 'reflection' && ID_PATTERN.test(dateOrMessageId)) return { kind, id, messageId: dateOrMessageId }
  return null
}

/** Returns all links to parts of the journal, in the order of the text. Several links can refer to the same source. */
export function getReflectionContextLinks(markdown: string): FoundReflectionContextLink[] {
  if (!markdown.includes(REFLECTION_CONTEXT_LINK_PREFIX)) return []
  const found: FoundReflectionContextLink[] = []
  const visit = (node: Nodes): void => {
    const link = node.type === 'link' ? toContextLink(node, markdown) : null
    if (link) found.push(link)
    else if ('children' in node) for (const child of node.children) visit(child)
  }
  try {
    visit(parseMarkdown(markdown))
  } catch {
    return [] // the parser fails if blocks are nested too deeply
  }
  return found
}

function toContextLink({ url, position }: Link, markdown: string): FoundReflectionContextLink | null {
  const source = parseReflectionContextHref(url)
  const start = position?.start.offset
  const end = position?.end.offset
  if (!source || start === undefined || end === undefined) return null
  return { href: url, source, label: momentMarkdownToPlainText(markdown.slice(start, end)), start, end }
}

/**
 * Replaces each link by its text. If `numbers` contains the link, the number is added, as in "the lake (selected
 * context 2)".
 */
export function stripReflectionContextLinks(markdown: string, numbers?: ReadonlyMap<string, number>): string {
  let text = markdown
  // Replace the last link first, so that the positions of the others stay correct.
  for (const { href, label, start, end } of getReflectionContextLinks(markdown).reverse()) {
    const escapedLabel = label.replace(/[\\[\]*_`~#>]/g, '\\$&')
    const number = numbers?.get(href)
    const suffix = number ? ` (selected context ${number})` : ''
    text = text.slice(0, start) + escapedLabel + suffix + text.slice(end)
  }
  return text
}
