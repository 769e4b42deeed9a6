/**
 * The messages of the reflections, which are conversations with the AI. Messages are never edited, so `updated_at` is
 * the time when a message was sent. Messages are sorted by `updated_at`, then by `id`.
 */

import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { ChatMessageRecord, MessagePageOptions } from '#shared/chats.ts'
import { parseEntryReflectionTriggerContent } from '#shared/entry-reflections.ts'
import { getDatabase } from '../db/connection.ts'
import { insertRow, millisecondAfter, nextWriteTime, notifyLocalWrite, tombstone } from './records.ts'

const log = createLogger('DB:ChatMessages')

const CHAT_UNAVAILABLE = 'Chat is no longer available'

const MESSAGE_COLUMNS = 'id, chat_id, role, message_kind, content, citations, work_log, model, updated_at'

/**
 * Returns the messages of a reflection, the oldest first. With `limit`, returns only the last ones; with `before`, only
 * those before the message with this id.
 */
export function getMessagesByChatId(
  chatId: string,
  { before, limit = -1 }: MessagePageOptions = {},
): ChatMessageRecord[] {
  return getDatabase()
    .prepare<{ chatId: string; before: string | null; limit: number }, ChatMessageRecord>(`
      select ${MESSAGE_COLUMNS} from chat_messages
      where chat_id = @chatId and deleted_at is null and (
        @before is null or (updated_at, id) < (select updated_at, id from chat_messages where id = @before)
      )
      order by updated_at desc, id desc limit @limit`)
    .all({ chatId, before: before ?? null, limit })
    .reverse()
}

export function getMessage(chatId: string, messageId: string): ChatMessageRecord | null {
  const message = getDatabase()
    .prepare<[string, string], ChatMessageRecord>(`
      select ${MESSAGE_COLUMNS} from chat_messages where id = ? and chat_id = ? and deleted_at is null`)
    .get(messageId, chatId)
  return message ?? null
}

/** Returns this message and all later ones, or an empty list if the message was deleted. */
export function getMessagesFrom(chatId: string, messageId: string): ChatMessageRecord[] {
  return getDatabase()
    .prepare<{ chatId: string; messageId: string }, ChatMessageRecord>(`
      select ${MESSAGE_COLUMNS} from chat_messages
      where chat_id = @chatId and deleted_at is null and (updated_at, id) >= (
        select updated_at, id from chat_messages where id = @messageId and chat_id = @chatId and deleted_at is null
      )
      order by updated_at, id`)
    .all({ chatId, messageId })
}

export function findLatestPromptId(chatId: string): string | undefined {
  return getDatabase()
    .prepare<[string], string>(`
      select id from chat_messages where chat_id = ? and deleted_at is null and role = 'user'
      order by updated_at desc, id desc limit 1`)
    .pluck()
    .get(chatId)
}

interface NewMessage {
  chatId: string
  role: ChatMessageRow['role']
  content: string
  messageKind?: ChatMessageRow['message_kind']
  citations?: string | null
  workLog?: string | null
  model?: string | null
}

/**
 * Adds a message to a reflection. Returns the new message, and the reflection as it was before. Returns null and stores
 * nothing if the reflection has been deleted.
 */
export function appendMessageToLiveChat(
  message: NewMessage,
): { message: ChatMessageRow; chat: Pick<ChatRow, 'id' | 'name'> } | null {
  const { chatId } = message
  const now = nextWriteTime()
  const appended = getDatabase().transaction(() => {
    const chat = findLiveChat(chatId)
    return chat && { chat, message: insertMessage(message, now) }
  })()
  if (!appended) return null
  log.debug('Chat message appended', { chatId, role: message.role })
  notifyLocalWrite('chat message append')
  return appended
}

export function appendMessage(message: NewMessage): ChatMessageRow {
  const appended = appendMessageToLiveChat(message)
  if (!appended) throw new Error(CHAT_UNAVAILABLE)
  return appended.message
}

/** Adds a message, and moves its reflection to the top of the list. Call this inside a transaction. */
export function insertMessage(message: NewMessage, now: string): ChatMessageRow {
  const { chatId, role, content, messageKind = 'message', citations, workLog, model } = message
  const row = { chat_id: chatId, role, message_kind: messageKind, content, citations, work_log: workLog, model }
  const id = insertRow('chat_messages', row, now)
  getDatabase().prepare("update chats set updated_at = ?, sync_status = 'dirty' where id = ?").run(now, chatId)
  return getDatabase()
    .prepare<[string], ChatMessageRow>('select * from chat_messages where id = ?')
    .get(id) as ChatMessageRow
}

function findLiveChat(id: string): Pick<ChatRow, 'id' | 'name'> | undefined {
  return getDatabase()
    .prepare<[string], Pick<ChatRow, 'id' | 'name'>>('select id, name from chats where id = ? and deleted_at is null')
    .get(id)
}

export function requireLiveChat(id: string): void {
  if (!findLiveChat(id)) throw new Error(CHAT_UNAVAILABLE)
}

/**
 * Deletes this message and all later ones. With `preserveEntryExcerpt`, keeps this message, which must be the excerpt
 * of an entry that the reflection is about.
 */
export function deleteMessagesFrom(
  chatId: string,
  messageId: string,
  preserveEntryExcerpt = false,
): { deleted: number } {
  const now = nextWriteTime()
  const deleted = getDatabase().transaction(() => {
    requireLiveChat(chatId)
    const messages = getMessagesFrom(chatId, messageId)
    const [firstMessage, ...laterMessages] = messages
    if (!firstMessage) throw new Error('Message is no longer available')
    if (preserveEntryExcerpt && !isEntryExcerpt(firstMessage)) throw new Error('Reset requires an entry excerpt')
    return deleteMessagesAndSummary(chatId, preserveEntryExcerpt ? laterMessages : messages, now)
  })()
  log.debug('Chat messages rewound', { chatId, messageId, count: deleted })
  notifyLocalWrite('reflection rewind')
  return { deleted }
}

const isEntryExcerpt = ({ role, message_kind, content }: ChatMessageRecord) =>
  role === 'user' && message_kind === 'trigger' && parseEntryReflectionTriggerContent(content) !== null

/**
 * Deletes messages and the reflection's summary, which may mention them. Returns the number of deleted messages. Call
 * this inside a transaction.
 */
export function deleteMessagesAndSummary(chatId: string, messages: { id: string }[], now: string): number {
  getDatabase()
    .prepare(`
      update chats set summary = null, summary_up_to_message_id = null, updated_at = ?, sync_status = 'dirty' where id = ?`)
    .run(now, chatId)
  const ids = messages.map(({ id }) => id)
  return tombstone('chat_messages', ids, now)
}

/**
 * Keeps the order of a conversation after a push. The backend gives pushed messages new times, so a question could get
 * a later time than its reply, and would be shown below it. To prevent this, messages that aren't pushed yet get later
 * times than the pushed ones.
 */
export function keepMessageOrder(chatIds: string[]): void {
  const findNewestSyncedTime = getDatabase()
    .prepare<[string], string | null>(`
      select max(updated_at) from chat_messages where chat_id = ? and deleted_at is null and sync_status = 'synced'`)
    .pluck()
  const findUnsyncedMessages = getDatabase().prepare<[string], Pick<ChatMessageRow, 'id' | 'updated_at'>>(`
    select id, updated_at from chat_messages where chat_id = ? and deleted_at is null and sync_status <> 'synced'
    order by updated_at, id`)
  const setTime = getDatabase().prepare<[string, string]>('update chat_messages set updated_at = ? where id = ?')
  for (const chatId of new Set(chatIds)) {
    let earliestFreeTime = millisecondAfter(findNewestSyncedTime.get(chatId))
    for (const { id, updated_at } of findUnsyncedMessages.all(chatId)) {
      const oldTime = Date.parse(updated_at)
      const newTime = Math.max(oldTime, earliestFreeTime)
      if (newTime !== oldTime) setTime.run(new Date(newTime).toISOString(), id)
      earliestFreeTime = newTime + 1
    }
  }
}
