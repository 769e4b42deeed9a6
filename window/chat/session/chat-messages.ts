import type { ReflectionCitation } from '#shared/citations.ts'
import { parseEntryReflectionTriggerContent } from '#shared/entry-reflections.ts'
import type { ReflectionMessageRecord } from '../../data/repositories.ts'

/** One message as a reflection shows it. */
export interface ChatViewMessage {
  id: string
  role: 'user' | 'assistant'
  messageKind: 'message' | 'entry_excerpt'
  /** Markdown; of an entry the part that was asked about. */
  content: string
  citations: ReflectionCitation[]
  model: string | null
  /** Null while the reply is being written. */
  updatedAt: string | null
  pending?: boolean
}

export const RUNNING_REPLY_ID = '__streaming__'

const known = new WeakMap<ReflectionMessageRecord, ChatViewMessage | null>()

/** The same message for the same record, so that what shows it needs no second look. */
export function toChatViewMessages(records: ReflectionMessageRecord[]): ChatViewMessage[] {
  return records.flatMap((record) => {
    const message = known.has(record) ? known.get(record) : toChatViewMessage(record)
    known.set(record, message ?? null)
    return message ?? []
  })
}

/** Null for the opening of an older reflection on an entry that can't be read: nobody is shown its raw form. */
export function toChatViewMessage(record: ReflectionMessageRecord): ChatViewMessage | null {
  const { id, role, content, citations, model, updated_at: updatedAt } = record
  const message = { id, role, messageKind: 'message', content, citations, model, updatedAt } as const
  if (record.message_kind !== 'trigger') return message
  const excerpt = parseEntryReflectionTriggerContent(content)
  return excerpt && { ...message, messageKind: 'entry_excerpt', content: excerpt.focusedMarkdown }
}
