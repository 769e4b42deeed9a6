import type { ReflectionCitation } from '#shared/citations.ts'
import { parseEntryReflectionTriggerContent } from '#shared/entry-reflections.ts'
import type { ReflectionMessageRecord } from '../../data/repositories.ts'

export interface ChatViewMessage {
  id: string
  role: 'user' | 'assistant'
  messageKind: 'message' | 'entry_excerpt'
  /** Markdown. For an `entry_excerpt`, only the part of the entry that the user asked about. */
  content: string
  citations: ReflectionCitation[]
  model: string | null
  /** Null while the reply is being written. */
  updatedAt: string | null
  pending?: boolean
}

/** The id of the pending message that stands for a reply until the reply is stored. */
export const PENDING_REPLY_ID = '__streaming__'

const viewMessages = new WeakMap<ReflectionMessageRecord, ChatViewMessage | null>()

/** Converts stored messages for the conversation. Leaves out those that must not be shown. */
export function toChatViewMessages(records: ReflectionMessageRecord[]): ChatViewMessage[] {
  return records.map(getCachedViewMessage).filter((message) => message !== null)
}

/** Returns the same object each time for the same record, so that React doesn't render the message again. */
function getCachedViewMessage(record: ReflectionMessageRecord): ChatViewMessage | null {
  const cachedMessage = viewMessages.get(record)
  if (cachedMessage !== undefined) return cachedMessage
  const message = toChatViewMessage(record)
  viewMessages.set(record, message)
  return message
}

/**
 * Returns null for a message that must not be shown. Earlier versions began a reflection about an entry with a
 * `trigger` message in an internal format. If such a message can't be parsed, it is left out, because the user would
 * see raw data.
 */
export function toChatViewMessage(record: ReflectionMessageRecord): ChatViewMessage | null {
  const { id, role, content, citations, model, updated_at: updatedAt } = record
  const message = { id, role, messageKind: 'message', content, citations, model, updatedAt } as const
  if (record.message_kind !== 'trigger') return message
  const excerpt = parseEntryReflectionTriggerContent(content)
  return excerpt && { ...message, messageKind: 'entry_excerpt', content: excerpt.focusedMarkdown }
}
