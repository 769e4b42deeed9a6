/**
 * Reads the journal records that the user has linked in a message. The model receives them with the message, and the
 * window shows a preview of them.
 */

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

/**
 * When the user links to an exchange in another reflection, its question and its answer are each cut to this length.
 */
const REFLECTION_EXCERPT_CHARS = 1800

interface ReflectionContextSource extends ReflectionContextPreview {
  citation_key?: string
}

/**
 * Returns the user's message together with the records that it links to, or null if it links to none.
 *
 * Throws an error if a record can't be read. The user would otherwise believe that the model has seen it.
 */
export async function resolveReflectionContext(
  markdown: string,
  registry: CitationRegistry,
  reflectionId: string,
): Promise<string | null> {
  const numbersByHref = new Map<string, number>()
  const sources: object[] = []
  for (const { href, source } of getReflectionContextLinks(markdown)) {
    if (numbersByHref.has(href)) continue
    if (numbersByHref.size === MAX_REFLECTION_CONTEXT_SOURCES) {
      throw new Error(`A message can include up to ${MAX_REFLECTION_CONTEXT_SOURCES} sources.`)
    }
    const number = numbersByHref.size + 1
    numbersByHref.set(href, number)
    const record = await readSourceOrThrow(source, registry, reflectionId)
    sources.push({ number, ...source, ...record })
  }
  if (sources.length === 0) return null
  const message = stripReflectionContextLinks(markdown, numbersByHref)
  return `${message}\n\nSelected journal context (JSON):\n${JSON.stringify(sources)}`
}

async function readSourceOrThrow(
  source: ReflectionContextLink,
  registry: CitationRegistry,
  reflectionId: string,
): Promise<ReflectionContextSource> {
  const record = isLinkToReflection(source, reflectionId) ? null : await readReflectionContextSource(source, registry)
  if (!record) throw new Error('A selected source is unavailable. Rewind the message to remove or replace it.')
  return record
}

export const isLinkToReflection = (source: ReflectionContextLink, reflectionId: string | undefined) =>
  source.kind === 'reflection' && source.id === reflectionId

/** Returns null if the record was deleted. With a `registry`, the record gets a citation key. */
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

const citationKeyField = (citation: ReflectionCitation | undefined) => citation && { citation_key: citation.key }

/** Finds the entry by its day, because sync can change the id of an entry. */
function readEntry(day: string, registry?: CitationRegistry): ReflectionContextSource | null {
  const entry = getEntryByDate(day)
  if (!entry) return null
  const { content, date, content_truncated: truncated = false } = formatEntryFull(entry)
  const citation = registry?.registerEntry(entry)
  if (citation) registry?.addEvidence(citation, 'entry_content', content)
  return { content, date, truncated, ...citationKeyField(citation) }
}

async function readMoment(id: string, registry?: CitationRegistry): Promise<ReflectionContextSource | null> {
  const moment = await getMomentByIdForRead(id)
  if (!moment) return null
  const { content, summary, name, date } = formatMomentFull(moment)
  const citation = registry?.registerMoment(moment)
  if (citation) registry?.addEvidence(citation, 'moment_description', content)
  const truncated = (moment.content?.length ?? 0) > MAX_FULL_CONTENT_CHARS
  return { content: content || summary || '', title: name ?? undefined, date, truncated, ...citationKeyField(citation) }
}

function readThread(id: string, registry?: CitationRegistry): ReflectionContextSource | null {
  const thread = getThreadById(id)
  if (!thread) return null
  const content = truncate(thread.summary, MAX_FULL_CONTENT_CHARS)
  const citation = registry?.registerThread(thread)
  if (citation) registry?.addEvidence(citation, 'thread_summary', content)
  const truncated = content !== (thread.summary ?? '')
  return { content, title: thread.name ?? undefined, truncated, ...citationKeyField(citation) }
}

/**
 * Returns a question and its answer from another reflection. The user has linked to one of these two messages, and
 * `messageId` is its id.
 */
function readReflectionExcerpt(chatId: string, messageId: string): ReflectionContextPreview | null {
  const chat = getChatById(chatId)
  if (!chat || !CHAT_KINDS.includes(chat.kind)) return null
  const messages = getMessagesByChatId(chatId)
  const linkedMessage = messages.find(({ id }) => id === messageId)
  if (!linkedMessage) return null

  const { question, answer } = findQuestionAndAnswer(messages, linkedMessage)
  const parts = [
    { speaker: 'You', text: messageToPlainText(question) },
    { speaker: 'Orvale', text: messageToPlainText(answer) },
  ].filter(({ text }) => text !== '')
  if (parts.length === 0) return null
  return {
    title: chat.name?.trim() || 'Chat',
    content: parts.map(({ speaker, text }) => `${speaker}: ${truncate(text, REFLECTION_EXCERPT_CHARS)}`).join('\n\n'),
    date: linkedMessage.updated_at,
    truncated: parts.some(({ text }) => text.length > REFLECTION_EXCERPT_CHARS),
  }
}

function findQuestionAndAnswer(messages: ChatMessageRecord[], linkedMessage: ChatMessageRecord) {
  const linkedIndex = messages.indexOf(linkedMessage)
  const question = messages.slice(0, linkedIndex + 1).findLast(({ role }) => role === 'user')
  const possibleAnswer = linkedMessage.role === 'assistant' ? linkedMessage : messages[linkedIndex + 1]
  const answer = possibleAnswer?.role === 'assistant' ? possibleAnswer : undefined
  return { question, answer }
}

function messageToPlainText(message: ChatMessageRecord | undefined): string {
  if (!message) return ''
  const { message_kind, content } = message
  const entryExcerpt = message_kind === 'trigger' ? parseEntryReflectionTriggerContent(content) : null
  const markdown = entryExcerpt?.focusedMarkdown ?? content
  return stripReflectionContextLinks(citationContentToPlainText(markdown)).trim()
}
