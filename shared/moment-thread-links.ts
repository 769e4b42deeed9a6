import { removeMarkdownEscapes } from './markdown/escapes.ts'

/**
 * The text of a moment refers to its threads by links such as "https://thread.orvale.invalid/?id=1f0c…". The host can
 * never exist on the internet. Every journal contains such links, so neither the origin nor the format can be changed.
 */
export const MOMENT_THREAD_LINK_ORIGIN = 'https://thread.orvale.invalid'

const MAX_THREAD_IDS_PER_LINK = 32
const MAX_THREAD_ID_LENGTH = 128

/**
 * Matches a Markdown link to threads. The first group is the link's label, which can contain escaped characters, and
 * the second group is its URL. The label can't contain an unescaped "[". Otherwise the match could begin at an earlier
 * "[" that doesn't belong to the link.
 */
const MOMENT_THREAD_MARKDOWN_LINK_PATTERN = new RegExp(
  String.raw`\[((?:\\.|[^[\]\\])*)\]\((${MOMENT_THREAD_LINK_ORIGIN.replaceAll('.', '\\.')}/\?[^)\s]*)\)`,
  'g',
)

export function cleanThreadId(value: unknown): string | null {
  const id = typeof value === 'string' ? value.trim() : ''
  return id && id.length <= MAX_THREAD_ID_LENGTH ? id : null
}

/** Returns the URL of a link to threads, or null without a valid id. Ids beyond the maximum are ignored. */
export function createMomentThreadHref(threadIds: unknown[]): string | null {
  const uniqueIds = new Set(threadIds.map(cleanThreadId).filter((id) => id !== null))
  if (uniqueIds.size === 0) return null
  const query = new URLSearchParams()
  for (const id of [...uniqueIds].slice(0, MAX_THREAD_IDS_PER_LINK)) query.append('id', id)
  return `${MOMENT_THREAD_LINK_ORIGIN}/?${query}`
}

/** Returns the ids of the threads in a URL, or null if it isn't a valid link to threads. */
export function parseMomentThreadHref(href: string): string[] | null {
  if (!URL.canParse(href)) return null
  const url = new URL(href)
  if (url.origin !== MOMENT_THREAD_LINK_ORIGIN || url.pathname !== '/' || url.hash) return null
  const ids = new Set<string>()
  for (const [key, value] of url.searchParams) {
    const id = key === 'id' ? cleanThreadId(value) : null
    if (!id) return null
    ids.add(id)
  }
  return ids.size > 0 && ids.size <= MAX_THREAD_IDS_PER_LINK ? [...ids] : null
}

/** Replaces each link to threads by its text. Escaped characters stay escaped, so the result is still Markdown. */
export function stripMomentThreadLinksFromMarkdown(markdown: string): string {
  return markdown.replace(MOMENT_THREAD_MARKDOWN_LINK_PATTERN, '$1')
}

/**
 * Restores the text as it was before the links were added, so that they can be created again. Unlike
 * `stripMomentThreadLinksFromMarkdown`, it also removes the escapes that `createMomentThreadLink` has added.
 */
export function undoMomentThreadLinks(markdown: string): string {
  return markdown.replace(MOMENT_THREAD_MARKDOWN_LINK_PATTERN, (_link, text: string) => unescapeLinkText(text))
}

const escapeMarkdownLinkText = (text: string) => text.replace(/[\\[\]*_`~]/g, '\\$&')
const unescapeLinkText = (text: string) => text.replace(/\\([\\[\]*_`~])/g, '$1')

export function createMomentThreadLink(text: string, threadIds: string[]): string {
  const href = createMomentThreadHref(threadIds)
  return href ? `[${escapeMarkdownLinkText(text)}](${href})` : text
}

export function findLinkedThreadIds(markdown: string): string[] {
  const hrefs = Array.from(markdown.matchAll(MOMENT_THREAD_MARKDOWN_LINK_PATTERN), ([, , href = '']) => href)
  return hrefs.flatMap((href) => parseMomentThreadHref(href) ?? [])
}

/** Returns whether two texts are the same apart from their links to threads. */
export function isSameMomentText(a: string | null, b: string | null): boolean {
  return textWithoutThreadLinks(a) === textWithoutThreadLinks(b)
}

function textWithoutThreadLinks(markdown: string | null): string | null {
  // The text of a link has additional backslashes, which stay when the link is removed. Remove them and all others, so
  // that the result can be compared with a text that never had links.
  return markdown && removeMarkdownEscapes(stripMomentThreadLinksFromMarkdown(markdown))
}
