/**
 * Converts the `description` of older moments to Markdown. A `description` contains the editor's blocks as JSON, or
 * plain text.
 */

import { blockJsonToMarkdown, looksLikeBlockJson } from '#shared/markdown/block-markdown.ts'
import { MOMENT_THREAD_LINK_ORIGIN } from '#shared/moment-thread-links.ts'

const LINK_START = String.raw`(?<=\]\()`
const LINK_END = String.raw`(?=\))`
const THREAD_URL = String.raw`${MOMENT_THREAD_LINK_ORIGIN.replaceAll('.', '\\.')}/\?[^\s)]*`
const THREAD_LINK_URLS = new RegExp(LINK_START + THREAD_URL + LINK_END, 'g')

/** Returns the description as Markdown, or null if it contains blocks that can't be parsed. */
export function convertLegacyMomentDescription(description: string): string | null {
  const markdown = blockJsonToMarkdown(description)
  if (markdown !== null) return unescapeThreadLinks(markdown)
  const isDamagedJson = looksLikeBlockJson(description)
  return isDamagedJson ? null : description.trim()
}

/**
 * Removes backslashes before "&" from the URLs of links to threads. "&" separates the ids in a link to several threads.
 * With the backslashes that older texts can contain, the link would lead only to the first thread.
 */
function unescapeThreadLinks(markdown: string): string {
  return markdown.replace(THREAD_LINK_URLS, (url) => url.replace(/\\+&/g, '&'))
}
