/**
 * Reads the texts that the window shows for each search result. This is done only for the results of the current page,
 * because the texts are long.
 */

import type { EntryRow } from '#db/records/journal.ts'
import type { MomentRow, ThreadRow } from '#db/records/memory.ts'
import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
import { citationContentToPlainText } from '#shared/citation-markers.ts'
import { contentToText, parseEntryBlocks, walkBlocks } from '#shared/entry-document.ts'
import { removeMarkdownEscapes } from '#shared/markdown/escapes.ts'
import { momentMarkdownToPlainText } from '#shared/moment-markdown.ts'
import type { SearchResult } from '#shared/search.ts'
import { getDatabase } from '../db/connection.ts'
import { compactSearchExcerpt } from './excerpt.ts'
import { IS_MESSAGE, latestMessageSql } from './reflections.ts'
import type { SearchHit, SearchRequest } from './request.ts'

/** Returns null if the record was deleted after it was found. */
export function readResult(hit: SearchHit, request: SearchRequest): SearchResult | null {
  const details = READERS[hit.kind](hit, request)
  if (!details) return null
  const { text, ...fields } = details
  const { id, kind, date } = hit
  const excerpt = compactSearchExcerpt(text, request.term)
  return { id, kind, date, type: '', matched_role: null, matched_at: null, ...fields, excerpt }
}

/** The fields of a result that depend on its kind, and the text from which the excerpt is taken. */
type Details = Pick<SearchResult, 'name' | 'updated_at'> & Partial<SearchResult> & { text: string }

const READERS: Record<SearchHit['kind'], (hit: SearchHit, request: SearchRequest) => Details | null> = {
  entry({ id, date }) {
    const entry = getDatabase()
      .prepare<[string], Pick<EntryRow, 'content' | 'updated_at'> & { is_finished: 0 | 1 }>(`
        select content, is_finished, updated_at from entries where id = ? and deleted_at is null`)
      .get(id)
    if (!entry) return null
    const { content, is_finished, updated_at } = entry
    const type = is_finished ? '' : 'draft'
    return { name: date, type, updated_at, text: entryContentToPlainText(content), extra: { entry_date: date } }
  },

  moment({ id }) {
    const moment = getDatabase()
      .prepare<[string], Pick<MomentRow, 'name' | 'summary' | 'content' | 'updated_at'> & { type: string | null }>(`
        select name, type, summary, content, updated_at from moments where id = ? and deleted_at is null`)
      .get(id)
    if (!moment) return null
    const { name, type, summary, content, updated_at } = moment
    return { name: name ?? '', type: type ?? '', updated_at, text: momentMarkdownToPlainText(summary || content) }
  },

  thread({ id }) {
    const thread = getDatabase()
      .prepare<[string], Pick<ThreadRow, 'name' | 'type' | 'updated_at'>>(`
        select name, type, updated_at from threads where id = ? and deleted_at is null`)
      .get(id)
    if (!thread) return null
    const { name, type, updated_at } = thread
    return { name: name ?? '', type: type ?? '', updated_at, text: formatThreadType(type ?? '') }
  },

  reflection({ id, messageRowId }, request) {
    const chat = getDatabase()
      .prepare<object, Pick<ChatRow, 'name' | 'updated_at'> & { shown: number | null; replyId: string | null }>(`
        select name, updated_at, coalesce(@found, ${latestMessageSql('rowid', request)}) as shown, (
          select id from chat_messages
          where chat_id = chats.id and ${IS_MESSAGE} and role = 'assistant' and trim(content) <> ''
          order by updated_at desc, id desc limit 1) as replyId
        from chats where id = @id and deleted_at is null`)
      .get({ ...request, id, found: messageRowId ?? null })
    if (!chat) return null
    const message = getDatabase()
      .prepare<[number | null], Pick<ChatMessageRow, 'id' | 'role' | 'content' | 'updated_at'>>(
        'select id, role, content, updated_at from chat_messages where rowid = ?',
      )
      .get(chat.shown)
    return {
      name: chat.name ?? '',
      updated_at: chat.updated_at,
      text: messageToPlainText(message?.content ?? ''),
      matched_role: message?.role ?? null,
      matched_at: message?.updated_at ?? null,
      extra: { context_message_id: (messageRowId ? message?.id : chat.replyId) ?? null },
    }
  },
}

/** Returns the text of an entry with its image captions, which are also searched. */
function entryContentToPlainText(content: string | null): string {
  return [...walkBlocks(parseEntryBlocks(content))]
    .map(({ content, props }) => `${contentToText(content)} ${props?.caption ?? ''}`)
    .join(' ')
}

/** Turns "RELATIONSHIP" into "Relationship", for example. */
function formatThreadType(type: string): string {
  const words = type.toLowerCase().replace(/[_-]+/g, ' ')
  return words.replace(/(?<!\S)\S/g, (firstLetter) => firstLetter.toUpperCase())
}

const MARKDOWN_LINK = /\[([^\]\n]*)\]\([^)\s]*\)/g

/**
 * Removes the markup of citations and links but keeps their visible text. Also removes escaping backslashes. Other
 * Markdown syntax stays.
 */
function messageToPlainText(markdown: string): string {
  const withoutCitations = citationContentToPlainText(markdown)
  return removeMarkdownEscapes(withoutCitations.replace(MARKDOWN_LINK, '$1'))
}
