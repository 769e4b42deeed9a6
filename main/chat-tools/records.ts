/** Formats single records of the journal for a model. */

import type { EntryRow } from '#db/records/journal.ts'
import { truncate } from '#shared/cut-text.ts'
import { blockJsonToMarkdown } from '#shared/markdown/block-markdown.ts'
import { stripMomentThreadLinksFromMarkdown } from '#shared/moment-thread-links.ts'
import type { Moment } from '#shared/moments.ts'

export const MAX_FULL_CONTENT_CHARS = 6000

export function formatEntryFull({ id, entry_date, word_count, is_finished, content }: EntryRow) {
  const markdown = editorContentToMarkdown(content)
  return {
    id,
    date: entry_date,
    word_count: word_count ?? 0,
    is_finished,
    content_format: 'markdown',
    content: truncate(markdown, MAX_FULL_CONTENT_CHARS),
    ...(markdown.length > MAX_FULL_CONTENT_CHARS && { content_truncated: true, total_chars: markdown.length }),
  }
}

function editorContentToMarkdown(content: string | null): string {
  const markdown = content ? blockJsonToMarkdown(content) : null
  return stripMomentThreadLinksFromMarkdown(markdown ?? '').trim()
}

export function formatMomentFull({ id, entry_id, name, date, summary, content }: Moment) {
  const markdown = stripMomentThreadLinksFromMarkdown(content ?? '').trim()
  return {
    id,
    entry_id,
    name,
    date,
    summary,
    content_format: 'markdown',
    content: truncate(markdown, MAX_FULL_CONTENT_CHARS),
  }
}
