/** Moments once kept their text as `description`, in the editor's blocks or in plain words. */

import { blockJsonToMarkdown, looksLikeBlockJson } from '#shared/markdown/block-markdown.ts'
import { MOMENT_THREAD_LINK_ORIGIN } from '#shared/moment-thread-links.ts'

const THREAD_LINK_TARGETS = new RegExp(
  `(?<=\\]\\()${MOMENT_THREAD_LINK_ORIGIN.replaceAll('.', '\\.')}/\\?[^\\s)]*(?=\\))`,
  'g',
)

/** The description as Markdown, or null when it was meant to be blocks and can't be read. */
export function convertLegacyMomentDescription(description: string): string | null {
  const markdown = blockJsonToMarkdown(description)
  // Older text may escape what parts the ids in a link to several threads, and the link would name only the first.
  if (markdown !== null) return markdown.replace(THREAD_LINK_TARGETS, (target) => target.replace(/\\+&/g, '&'))
  return looksLikeBlockJson(description) ? null : description.trim()
}
