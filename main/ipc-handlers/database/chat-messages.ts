/*
 * Handles the messages of a chat, its unsent text and its rewinds. A rewind is staged first, its
 * draft can then be updated, and it ends by being restored or committed. While one is pending, no
 * message can be appended, and while a reply is running, a rewind cannot be staged, restored or
 * committed. The small functions at the end make these checks and throw if one fails, so the
 * database functions run only after them.
 */
import type { ChatRecord } from '#shared/chats.ts'
import { getReflectionTurnManager } from '../../chat/turn-manager.ts'
import { getActiveUserId } from '../../db/connection.ts'
import { appendMessage, deleteMessagesFrom, getMessagesByChatId } from '../../db-ops/chat-messages.ts'
import * as rewind from '../../db-ops/reflection-rewind.ts'
import { readUnsentMessage, saveUnsentMessage } from '../../db-ops/unsent-messages.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handleEvenWhenLocked, handleWhenUnlocked } from '../../ipc/requests.ts'
import { requireChat } from './chats.ts'
import { chatMessageAppendSchema, messagePageSchema, unsentTextSchema } from './schemas.ts'

export function registerChatMessagesHandlers(): void {
  handleWhenUnlocked('db:chatMessages:listByChatId', { errorWhenLocked: 'Chat not found' }, (chatId, payload) => {
    const chat = requireChat(chatId)
    // The page is optional. If it is left out, the schema is skipped and the query gets no page.
    const page = payload && parseIpcPayload('db:chatMessages:listByChatId', messagePageSchema, payload)
    return getMessagesByChatId(chat.id, page)
  })

  handleWhenUnlocked('db:chatMessages:append', { errorWhenLocked: 'No active user' }, (payload) => {
    const message = parseIpcPayload('db:chatMessages:append', chatMessageAppendSchema, payload)
    const { chat_id: chatId, role, message_kind: messageKind, content, model } = message
    // Refused before the chat is even looked up, because a trigger message is created together
    // with its entry chat.
    if (messageKind === 'trigger') throw new Error('Trigger messages must be created with an entry chat')
    requireChat(chatId)
    // The pending rewind must be settled first, so that no new message is added to a history that
    // may still be restored.
    if (rewind.getRewind(chatId)) throw new Error('Restore or send the pending rewind first')
    return appendMessage({ chatId, role, messageKind, content, model })
  })

  handleWhenUnlocked('db:chatMessages:getUnsent', { resultWhenLocked: '' }, (chatId) =>
    readUnsentMessage(requireChat(chatId).id),
  )
  handleWhenUnlocked('db:chatMessages:saveUnsent', { errorWhenLocked: 'Chat not found' }, (chatId, payload) => {
    const text = parseIpcPayload('db:chatMessages:saveUnsent', unsentTextSchema, payload)
    saveUnsentMessage({ reflection_id: requireChat(chatId).id, text })
  })

  // These handlers are also called while the journal is locked. They check their arguments first, so an invalid chat id
  // always causes the same error. Only then does `requireChatInUnlockedJournal` check that the journal is unlocked.
  handleEvenWhenLocked('db:chatMessages:deleteFrom', (chatId, messageId, preserveEntryExcerpt) => {
    if (typeof chatId !== 'string' || typeof messageId !== 'string') {
      throw new Error('db:chatMessages:deleteFrom expects two string ids')
    }
    // Leaving this option out is allowed, and `undefined` is then passed on. Values such as `null`
    // or 0 are refused.
    if (preserveEntryExcerpt !== undefined && typeof preserveEntryExcerpt !== 'boolean') {
      throw new Error('Invalid entry excerpt reset option')
    }
    return deleteMessagesFrom(requireChatInUnlockedJournal(chatId).id, messageId, preserveEntryExcerpt)
  })
  handleEvenWhenLocked('db:chatMessages:getRewind', (chatId) => rewind.getRewind(requireChatToRewind(chatId).id))
  handleEvenWhenLocked('db:chatMessages:stageRewind', (chatId, messageId, composerText) => {
    requireChatToRewind(chatId)
    requireMessageId(messageId)
    requirePromptText(composerText)
    // This check comes last, so a wrong argument is reported even while a reply is running.
    requireNoRunningReply(chatId)
    return rewind.stageRewind(chatId, messageId, composerText)
  })
  handleEvenWhenLocked('db:chatMessages:updateRewindDraft', (chatId, messageId, draft) => {
    requireChatToRewind(chatId)
    requireMessageId(messageId)
    requirePromptText(draft)
    rewind.updateRewindDraft(chatId, messageId, draft)
  })
  handleEvenWhenLocked('db:chatMessages:restoreRewind', (chatId) => {
    requireChatToRewind(chatId)
    requireNoRunningReply(chatId)
    return rewind.restoreRewind(chatId)
  })
  handleEvenWhenLocked('db:chatMessages:commitRewind', (chatId, messageId, draft, model) => {
    const chat = requireChatToRewind(chatId)
    requireMessageId(messageId)
    requirePromptText(draft)
    // The draft and model are put into the shape of an appended message so that the same schema
    // can check them. Only the check matters here, as the parsed result is not used.
    const message = { chat_id: chatId, role: 'user', content: draft, model }
    parseIpcPayload('db:chatMessages:commitRewind', chatMessageAppendSchema, message)
    requireNoRunningReply(chatId)
    // If the page sends no model, the reply uses the one stored with the chat.
    const prompt = rewind.commitRewind(chatId, messageId, draft, model ?? chat.model)
    // Runs only after the commit has succeeded. If the commit throws, the turn manager keeps its
    // state for this chat.
    getReflectionTurnManager().clearTerminalTurn(chatId)
    return prompt
  })
}

/**
 * Checks for an active user before the chat is read. Both failures give the same error, so a
 * locked journal looks like an unknown chat.
 */
function requireChatInUnlockedJournal(chatId: string): ChatRecord {
  if (!getActiveUserId()) throw new Error('Chat not found')
  return requireChat(chatId)
}

/**
 * A missing, empty or non-text id gives "Invalid chat ID", even while the journal is locked.
 */
function requireChatToRewind(chatId: unknown): ChatRecord {
  if (typeof chatId !== 'string' || !chatId) throw new Error('Invalid chat ID')
  return requireChatInUnlockedJournal(chatId)
}

/**
 * Checks only the form of the id, not whether the message exists.
 */
function requireMessageId(messageId: unknown): void {
  if (typeof messageId !== 'string' || !messageId) throw new Error('Invalid message id')
}

/**
 * Unlike an id, the text may be empty.
 */
function requirePromptText(text: unknown): void {
  if (typeof text !== 'string') throw new Error('Expected prompt text')
}

function requireNoRunningReply(chatId: string): void {
  if (getReflectionTurnManager().isAnswering(chatId)) {
    throw new Error('Wait for this answer to finish before rewinding')
  }
}
