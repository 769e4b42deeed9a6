/**
 * The reflections of the journal, which are conversations with the AI: their names and settings, and how they are
 * created and deleted. The code calls them chats.
 */

import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
import { fromStoredRow, type Stored, toStoredRow } from '#db/records/stored.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { ChatListItem, ChatRecord } from '#shared/chats.ts'
import { DEFAULT_REFLECTION_PERSONA_ID } from '#shared/reflection-personas.ts'
import { getDatabase } from '../db/connection.ts'
import { insertMessage } from './chat-messages.ts'
import { deletePinsByChatIds } from './pinned.ts'
import { insertRow, nextWriteTime, notifyLocalWrite, tombstone, tombstoneRowsBy } from './records.ts'
import { saveNewChatDraft } from './unsent-messages.ts'

const log = createLogger('DB:Chats')

const CHAT_COLUMNS = `
  id, name, model, kind, persona_id, journal_memory_enabled, entry_id, created_at, anchor_context, updated_at, deleted_at,
  sync_status`

export function getChatById(id: string): ChatRecord | null {
  const stored = getDatabase()
    .prepare<[string], Stored<ChatRecord>>(`select ${CHAT_COLUMNS} from chats where id = ? and deleted_at is null`)
    .get(id)
  return stored ? fromStoredRow(stored) : null
}

/** How many characters of a message are shown in a list. */
export const PREVIEW_LENGTH = 240

/** Characters for SQLite's `trim`, which only removes spaces by default. */
export const SQL_WHITE_SPACE = 'char(9, 10, 11, 12, 13, 32)'

/** Returns all reflections, the last used first. Each has a preview of its last message. */
export function listChats(): ChatListItem[] {
  return getDatabase()
    .prepare<[], ChatListItem>(`
      select chats.id, name, model, persona_id, updated_at, (
        select substr(content, 1, ${PREVIEW_LENGTH}) from chat_messages
        where chat_id = chats.id and deleted_at is null and message_kind = 'message' and role in ('user', 'assistant')
          and trim(content) <> ''
        order by updated_at desc, id desc limit 1
      ) as preview, assistant_message_id as unseen_assistant_message_id
      from chats left join reflection_attention_state on reflection_id = chats.id
      where deleted_at is null and kind in ('reflection', 'entry_reflection')
      order by updated_at desc, chats.id desc`)
    .all()
}

export interface NewChat {
  model: string
  name?: string | null
  personaId?: string
  journalMemoryEnabled?: boolean
  /** The id of the entry that the reflection is about. */
  entryId?: string
  /** The user's first message. */
  prompt: string
}

/** Creates a reflection with its first message. Also clears the saved draft of that message. */
export function createChat(chat: NewChat): { chat: ChatRow; prompt: ChatMessageRow } {
  const prompt = getDatabase().transaction(() => {
    saveNewChatDraft('')
    return insertChatWithPrompt(chat, nextWriteTime())
  })()
  log.debug('Chat created', { chatId: prompt.chat_id, model: chat.model })
  notifyLocalWrite('chat creation')
  return { chat: getChatRow(prompt.chat_id), prompt }
}

/** Creates a reflection with its first message, and returns that message. Call this inside a transaction. */
export function insertChatWithPrompt(newChat: NewChat, now: string): ChatMessageRow {
  const { model, name, personaId, journalMemoryEnabled, entryId } = newChat
  const content = newChat.prompt.trim()
  if (!content) throw new Error('A chat prompt is required')
  const chat = {
    model,
    name,
    kind: 'reflection',
    persona_id: personaId ?? DEFAULT_REFLECTION_PERSONA_ID,
    journal_memory_enabled: journalMemoryEnabled ?? true,
    entry_id: entryId,
    created_at: now,
  } as const
  const chatId = insertRow('chats', chat, now)
  return insertMessage({ chatId, role: 'user', content, model }, now)
}

type ChatChange = Partial<Pick<ChatRow, 'name' | 'model' | 'persona_id' | 'journal_memory_enabled'>>

export const updateChatName = (id: string, name: string) => updateChat(id, { name }, 'chat rename')
export const updateChatModel = (id: string, model: string) => updateChat(id, { model }, 'chat model update')
export const updateChatPersona = (id: string, persona_id: string) =>
  updateChat(id, { persona_id }, 'chat persona update')
export const updateChatJournalMemory = (id: string, journal_memory_enabled: boolean) =>
  updateChat(id, { journal_memory_enabled }, 'chat journal memory update')

function updateChat(id: string, change: ChatChange, operation: string): ChatRow {
  if (!updateChatUnlessDeleted(id, change, operation)) throw new Error('Chat not found')
  return getChatRow(id)
}

/** Moves the reflection to the top of the list. */
export function bumpChatUpdatedAt(id: string): void {
  updateChatUnlessDeleted(id, {}, 'chat timestamp update')
}

/**
 * Gives a reflection the name that a model has suggested. Returns false and changes nothing if the user has named it in
 * the meantime.
 */
export function nameUnnamedChat(id: string, name: string): boolean {
  return updateChatUnlessDeleted(id, { name }, 'chat title', `and trim(coalesce(name, ''), ${SQL_WHITE_SPACE}) = ''`)
}

type ChatSummary = Pick<ChatRow, 'summary' | 'summary_up_to_message_id'>

export function getChatSummary(id: string): ChatSummary | null {
  const summary = getDatabase()
    .prepare<[string], ChatSummary>(`
      select summary, summary_up_to_message_id from chats where id = ? and deleted_at is null`)
    .get(id)
  return summary ?? null
}

/** Stores the summary of a long reflection, and the id of the last message that it covers. */
export function setChatSummary(id: string, summary: string, lastMessageId: string): void {
  updateChatUnlessDeleted(id, { summary, summary_up_to_message_id: lastMessageId }, 'chat summary update')
}

/**
 * Changes a reflection and moves it to the top of the list. Returns false if it is deleted, or doesn't meet the SQL
 * `condition`.
 */
function updateChatUnlessDeleted(
  id: string,
  change: ChatChange | ChatSummary,
  operation: string,
  condition = '',
): boolean {
  const assignments = Object.keys(change).map((column) => `${column} = @${column}, `)
  const { changes } = getDatabase()
    .prepare(`
      update chats set ${assignments.join('')} updated_at = @now, sync_status = 'dirty'
      where id = @id and deleted_at is null ${condition}`)
    .run({ ...toStoredRow(change), id, now: nextWriteTime() })
  if (changes > 0) notifyLocalWrite(operation)
  return changes > 0
}

function getChatRow(id: string): ChatRow {
  const stored = getDatabase().prepare<[string], Stored<ChatRow>>('select * from chats where id = ?').get(id)
  return fromStoredRow<ChatRow>(stored as Stored<ChatRow>)
}

/**
 * Deletes a reflection. Returns false if there is none with this id. The caller must also stop a reply that is still
 * being written.
 */
export function softDeleteChat(id: string): boolean {
  const now = nextWriteTime()
  const isDeleted = getDatabase().transaction(() => softDeleteChats([id], now) > 0)()
  if (!isDeleted) return false
  log.debug('Chat soft-deleted', { chatId: id })
  notifyLocalWrite('chat deletion')
  return true
}

/**
 * Deletes reflections with their messages, pins, drafts and unread marks. Returns how many were deleted. Call this
 * inside a transaction.
 */
export function softDeleteChats(ids: string[], now: string): number {
  const count = tombstone('chats', ids, now)
  if (count === 0) return 0
  for (const table of ['reflection_attention_state', 'unsent_messages']) {
    getDatabase()
      .prepare(`delete from ${table} where reflection_id in (select value from json_each(?))`)
      .run(JSON.stringify(ids))
  }
  deletePinsByChatIds(ids, now)
  tombstoneRowsBy('chat_messages', 'chat_id', ids, now)
  return count
}
