/** Converts the `description` of older moments to Markdown. It contains the editor's blocks as JSON, or plain text. */

import { blockJsonToMarkdown, looksLikeBlockJson } from '#shared/markdown/block-markdown.ts'
import { MOMENT_THREAD_LINK_ORIGIN } from '#shared/moment-thread-links.ts'

const THREAD_LINK_URLS = new RegExp(
  `(?<=\\]\\()${MOMENT_THREAD_LINK_ORIGIN.replaceAll('.', '\\.')}/\\?[^\\s)]*(?=\\))`,
  'g',
)

/** Returns the description as Markdown, or null if it contains blocks that can't be parsed. */
export function convertLegacyMomentDescription(description: string): string | null {
  const markdown = blockJsonToMarkdown(description)
  // A link to several threads separates their ids by "&". Older texts can contain "\&" instead, and such a link would
  // lead only to the first thread.
  if (markdown !== null) return markdown.replace(THREAD_LINK_URLS, (url) => url.replace(/\\+&/g, '&'))
  return looksLikeBlockJson(description) ? null : description.trim()
}
