import { removeEscapes } from './markdown/escapes.ts'

/**
 * A moment's text names its threads by links to a host that can never exist, with one "id" for each thread. They are
 * stored in every journal, so neither the origin nor the form may change.
 */
export const MOMENT_THREAD_LINK_ORIGIN = 'https://thread.orvale.invalid'

const MAX_THREAD_IDS_PER_LINK = 32
const MAX_THREAD_ID_LENGTH = 128

/**
 * One such link in Markdown. The words it stands on are captured with their escapes, and so are its threads. A "[" within
 * the words is always escaped; taken as it is, one from earlier in the text would count as the link's start.
 */
const MOMENT_THREAD_MARKDOWN_LINK_PATTERN = new RegExp(
  String.raw`\[((?:\\.|[^[\]\\])*)\]\((${MOMENT_THREAD_LINK_ORIGIN.replaceAll('.', '\\.')}/\?[^)\s]*)\)`,
  'g',
)

/** Null for what is no thread's id. */
export function cleanThreadId(value: unknown): string | null {
  const id = typeof value === 'string' ? value.trim() : ''
  return id && id.length <= MAX_THREAD_ID_LENGTH ? id : null
}

/** Ids beyond the limit are left out. Null when none is left. */
export function createMomentThreadHref(threadIds: unknown[]): string | null {
  const ids = new Set(threadIds.map(cleanThreadId).filter((id) => id !== null))
  if (ids.size === 0) return null
  const query = new URLSearchParams()
  for (const id of [...ids].slice(0, MAX_THREAD_IDS_PER_LINK)) query.append('id', id)
  return `${MOMENT_THREAD_LINK_ORIGIN}/?${query}`
}

/** The threads that a link names, each once. Null for any other link, and for one with more of them than we ever write. */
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

/** The same Markdown with each link to threads reduced to its words. */
export function stripMomentThreadLinksFromMarkdown(markdown: string): string {
  return markdown.replace(MOMENT_THREAD_MARKDOWN_LINK_PATTERN, '$1')
}

/** The text as it was before it got its links, so that they can be made anew: with their words as they stood in it. */
export function undoMomentThreadLinks(markdown: string): string {
  return markdown.replace(MOMENT_THREAD_MARKDOWN_LINK_PATTERN, (_link, words: string) => unescaped(words))
}

const unescaped = (words: string) => words.replace(/\\([\\[\]*_`~])/g, '$1')

/** These words as a link to threads. Without any thread they stay words. */
export function createMomentThreadLink(words: string, threadIds: string[]): string {
  const href = createMomentThreadHref(threadIds)
  return href ? `[${words.replace(/[\\[\]*_`~]/g, '\\$&')}](${href})` : words
}

/** All threads that a text links to. */
export function findLinkedThreadIds(markdown: string): string[] {
  return [...markdown.matchAll(MOMENT_THREAD_MARKDOWN_LINK_PATTERN)].flatMap(([, , href = '']) => {
    return parseMomentThreadHref(href) ?? []
  })
}

/** Whether two texts read the same, wherever they link to threads. */
export function isSameMomentText(one: string | null, other: string | null): boolean {
  return textBesidesLinks(one) === textBesidesLinks(other)
}

/** The words of a link stay escaped when it goes. */
function textBesidesLinks(markdown: string | null): string | null {
  return markdown && removeEscapes(stripMomentThreadLinksFromMarkdown(markdown))
}
