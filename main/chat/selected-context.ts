/** What the user picked from the journal for the AI to read, and what a link to it shows before it is opened. */

import { CHAT_KINDS, type ChatMessageRecord } from '#shared/chats.ts'
import { citationContentToPlainText } from '#shared/citation-markers.ts'
import type { ReflectionCitation } from '#shared/citations.ts'
import { truncate } from '#shared/cut-text.ts'
import { parseEntryReflectionTriggerContent } from '#shared/entry-reflections.ts'
import {
  getReflectionContextLinks,
  MAX_REFLECTION_CONTEXT_SOURCES,
  type ReflectionContextLink,
  stripReflectionContextLinks,
} from '#shared/reflection-context-links.ts'
import type { ReflectionContextPreview } from '#shared/reflection-turn.ts'
import type { CitationRegistry } from '../chat-tools/citation-registry.ts'
import { formatEntryFull, formatMomentFull, MAX_FULL_CONTENT_CHARS } from '../chat-tools/records.ts'
import { getMessagesByChatId } from '../db-ops/chat-messages.ts'
import { getChatById } from '../db-ops/chats.ts'
import { getEntryByDate } from '../db-ops/entries.ts'
import { getMomentByIdForRead } from '../db-ops/moments.ts'
import { getThreadById } from '../db-ops/threads.ts'

/** Of each side of an exchange. */
const REFLECTION_EXCERPT_CHARS = 1800

interface ReflectionContextSource extends ReflectionContextPreview {
  /** By which an answer may cite it. */
  citation_key?: string
}

/**
 * The message with its sources, as the model reads it. Null when it links to none. A source that can't be read ends the
 * reply: an answer without it would pass for one that has seen it.
 */
export async function resolveReflectionContext(
  markdown: string,
  registry: CitationRegistry,
  reflectionId: string,
): Promise<string | null> {
  const numbers = new Map<string, number>()
  const sources: object[] = []
  for (const { href, source } of getReflectionContextLinks(markdown)) {
    if (numbers.has(href)) continue
    if (numbers.size === MAX_REFLECTION_CONTEXT_SOURCES) {
      throw new Error(`A message can include up to ${MAX_REFLECTION_CONTEXT_SOURCES} sources.`)
    }
    const number = numbers.size + 1
    const read = isExchangeOf(source, reflectionId) ? null : await readReflectionContextSource(source, registry)
    if (!read) throw new Error('A selected source is unavailable. Rewind the message to remove or replace it.')
    numbers.set(href, number)
    sources.push({ number, ...source, ...read })
  }
  if (sources.length === 0) return null
  const message = stripReflectionContextLinks(markdown, numbers)
  return `${message}\n\nSelected journal context (JSON):\n${JSON.stringify(sources)}`
}

export const isExchangeOf = (source: ReflectionContextLink, reflectionId: string | undefined) =>
  source.kind === 'reflection' && source.id === reflectionId

/** Null when it is gone. With a registry it can be cited. */
export async function readReflectionContextSource(
  source: ReflectionContextLink,
  registry?: CitationRegistry,
): Promise<ReflectionContextSource | null> {
  switch (source.kind) {
    case 'entry':
      return readEntry(source.date, registry)
    case 'moment':
      return readMoment(source.id, registry)
    case 'thread':
      return readThread(source.id, registry)
    case 'reflection':
      return readReflectionExcerpt(source.id, source.messageId)
  }
}

const keyOf = (citation: ReflectionCitation | undefined) => citation && { citation_key: citation.key }

/** By its day: sync can give an entry another id. */
function readEntry(day: string, registry?: CitationRegistry): ReflectionContextSource | null {
  const entry = getEntryByDate(day)
  if (!entry) return null
  const { content, date, content_truncated: truncated = false } = formatEntryFull(entry)
  const citation = registry?.registerEntry(entry)
  if (citation) registry?.addEvidence(citation, 'entry_content', content)
  return { content, date, truncated, ...keyOf(citation) }
}

async function readMoment(id: string, registry?: CitationRegistry): Promise<ReflectionContextSource | null> {
  const moment = await getMomentByIdForRead(id)
  if (!moment) return null
  const { content, summary, name, date } = formatMomentFull(moment)
  const citation = registry?.registerMoment(moment)
  if (citation) registry?.addEvidence(citation, 'moment_description', content)
  const truncated = (moment.content?.length ?? 0) > MAX_FULL_CONTENT_CHARS
  return { content: content || summary || '', title: name ?? undefined, date, truncated, ...keyOf(citation) }
}

function readThread(id: string, registry?: CitationRegistry): ReflectionContextSource | null {
  const thread = getThreadById(id)
  if (!thread) return null
  const content = truncate(thread.summary, MAX_FULL_CONTENT_CHARS)
  const citation = registry?.registerThread(thread)
  if (citation) registry?.addEvidence(citation, 'thread_summary', content)
  const truncated = content !== (thread.summary ?? '')
  return { content, title: thread.name ?? undefined, truncated, ...keyOf(citation) }
}

/** A question of another reflection with its answer, whichever of the two was picked. */
function readReflectionExcerpt(chatId: string, messageId: string): ReflectionContextPreview | null {
  const chat = getChatById(chatId)
  if (!chat || !CHAT_KINDS.includes(chat.kind)) return null
  const messages = getMessagesByChatId(chatId)
  const at = messages.findIndex(({ id }) => id === messageId)
  const anchor = messages[at]
  if (!anchor) return null

  const question = messages.slice(0, at + 1).findLast(({ role }) => role === 'user')
  const reply = anchor.role === 'assistant' ? anchor : messages[at + 1]
  const said = [
    { speaker: 'You', text: readText(question) },
    { speaker: 'Orvale', text: reply?.role === 'assistant' ? readText(reply) : '' },
  ].filter(({ text }) => text)
  if (said.length === 0) return null
  return {
    title: chat.name?.trim() || 'Chat',
    content: said.map(({ speaker, text }) => `${speaker}: ${truncate(text, REFLECTION_EXCERPT_CHARS)}`).join('\n\n'),
    date: anchor.updated_at,
    truncated: said.some(({ text }) => text.length > REFLECTION_EXCERPT_CHARS),
  }
}

function readText(message: ChatMessageRecord | undefined): string {
  if (!message) return ''
  const { message_kind, content } = message
  const excerpt = message_kind === 'trigger' ? parseEntryReflectionTriggerContent(content) : null
  return stripReflectionContextLinks(citationContentToPlainText(excerpt?.focusedMarkdown ?? content)).trim()
}
