/**
 * What was said in a reflection. Nobody edits a message: its `updated_at` is when it was said, and with `id` the order of the
 * conversation.
 */

import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { ChatMessageRecord, MessagePage } from '#shared/chats.ts'
import { parseEntryReflectionTriggerContent } from '#shared/entry-reflections.ts'
import { getDatabase } from '../db/connection.ts'
import { insertRow, millisecondAfter, nextWriteTime, notifyLocalWrite, tombstone } from './records.ts'

const log = createLogger('DB:ChatMessages')

const CHAT_GONE = 'Chat is no longer available'

const MESSAGE = 'id, chat_id, role, message_kind, content, citations, work_log, model, updated_at'

/** All of them, or the last ones, perhaps of those before a certain message. */
export function getMessagesByChatId(chatId: string, { before, limit = -1 }: MessagePage = {}): ChatMessageRecord[] {
  return getDatabase()
    .prepare<{ chatId: string; before: string | null; limit: number }, ChatMessageRecord>(`
      select ${MESSAGE} from chat_messages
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
      select ${MESSAGE} from chat_messages where id = ? and chat_id = ? and deleted_at is null`)
    .get(messageId, chatId)
  return message ?? null
}

/** This message and all later ones; none when it is not there any more. */
export function getMessagesFrom(chatId: string, messageId: string): ChatMessageRecord[] {
  return getDatabase()
    .prepare<{ chatId: string; messageId: string }, ChatMessageRecord>(`
      select ${MESSAGE} from chat_messages
      where chat_id = @chatId and deleted_at is null and (updated_at, id) >= (
        select updated_at, id from chat_messages where id = @messageId and chat_id = @chatId and deleted_at is null
      )
      order by updated_at, id`)
    .all({ chatId, messageId })
}

/** The user's last message. */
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

/** The message, and the reflection as it was before. Null when that was deleted meanwhile: then nothing is written. */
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
  if (!appended) throw new Error(CHAT_GONE)
  return appended.message
}

/** A step of a write: the newest message of its reflection, which moves to the top of the list. */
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
  if (!findLiveChat(id)) throw new Error(CHAT_GONE)
}

/** Deletes this message and all later ones; the excerpt of an entry that opens a reflection can be kept. */
export function deleteMessagesFrom(
  chatId: string,
  messageId: string,
  preserveEntryExcerpt = false,
): { deleted: number } {
  const now = nextWriteTime()
  const deleted = getDatabase().transaction(() => {
    requireLiveChat(chatId)
    const messages = getMessagesFrom(chatId, messageId)
    const [first, ...later] = messages
    if (!first) throw new Error('Message is no longer available')
    if (preserveEntryExcerpt && !isEntryExcerpt(first)) throw new Error('Reset requires an entry excerpt')
    return deleteMessages(chatId, preserveEntryExcerpt ? later : messages, now)
  })()
  log.debug('Chat messages rewound', { chatId, messageId, count: deleted })
  notifyLocalWrite('reflection rewind')
  return { deleted }
}

const isEntryExcerpt = ({ role, message_kind, content }: ChatMessageRecord) =>
  role === 'user' && message_kind === 'trigger' && parseEntryReflectionTriggerContent(content) !== null

/** A step of a rewind. The summary goes too: it may speak of what is deleted. */
export function deleteMessages(chatId: string, messages: { id: string }[], now: string): number {
  getDatabase()
    .prepare(`
      update chats set summary = null, summary_up_to_message_id = null, updated_at = ?, sync_status = 'dirty' where id = ?`)
    .run(now, chatId)
  const ids = messages.map(({ id }) => id)
  return tombstone('chat_messages', ids, now)
}

/**
 * A step of sync, for the reflections of messages that the backend has just confirmed. Those carry the backend's time now,
 * which can pass that of an answer stored meanwhile, and the answer would stand above its question. So what the backend
 * doesn't have yet keeps its order and stays behind what it has.
 */
export function keepMessageOrder(chatIds: string[]): void {
  const newestSynced = getDatabase()
    .prepare<[string], string | null>(`
      select max(updated_at) from chat_messages where chat_id = ? and deleted_at is null and sync_status = 'synced'`)
    .pluck()
  const unsynced = getDatabase().prepare<[string], Pick<ChatMessageRow, 'id' | 'updated_at'>>(`
    select id, updated_at from chat_messages where chat_id = ? and deleted_at is null and sync_status <> 'synced'
    order by updated_at, id`)
  const move = getDatabase().prepare<[string, string]>('update chat_messages set updated_at = ? where id = ?')
  for (const chatId of new Set(chatIds)) {
    let next = millisecondAfter(newestSynced.get(chatId))
    for (const { id, updated_at } of unsynced.all(chatId)) {
      const time = Date.parse(updated_at)
      if (time < next) move.run(new Date(next++).toISOString(), id)
      else next = time + 1
    }
  }
}
