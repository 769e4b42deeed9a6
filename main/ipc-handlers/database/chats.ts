/*
 * Handles chats as a whole: listing, creating, changing and deleting them, and the draft for a
 * chat that does not exist yet. While the journal is locked, reading requests get an empty result,
 * while requests that change something get an error. Handlers that change an existing chat first
 * call `requireChat`, which other handlers also use. The turn manager is asked before journal
 * memory changes, and told to stop after a chat is deleted.
 */
import type { ChatRecord } from '#shared/chats.ts'
import { getReflectionTurnManager } from '../../chat/turn-manager.ts'
import * as chats from '../../db-ops/chats.ts'
import { getOldestJournalReflectionDate, listJournalReflections } from '../../db-ops/journal-reflections.ts'
import { isSelectableReflectionPersonaId, selectablePersonaIdOrDefault } from '../../db-ops/reflection-personas.ts'
import { readNewChatDraft, saveNewChatDraft } from '../../db-ops/unsent-messages.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handleWhenUnlocked } from '../../ipc/requests.ts'
import {
  chatCreateSchema,
  chatJournalMemoryUpdateSchema,
  chatModelUpdateSchema,
  chatPersonaUpdateSchema,
  chatRenameSchema,
  journalReflectionsRangeSchema,
  unsentTextSchema,
} from './schemas.ts'

/**
 * The same text that `requireChat` throws, so the window sees one error for a locked journal and
 * for an unknown chat.
 */
const WHEN_LOCKED = { errorWhenLocked: 'Chat not found' }

export function registerChatsHandlers(): void {
  handleWhenUnlocked('db:chats:listJournal', { resultWhenLocked: [] }, (range) => {
    const { fromDate, toDate } = parseIpcPayload('db:chats:listJournal', journalReflectionsRangeSchema, range)
    return listJournalReflections(fromDate, toDate)
  })
  handleWhenUnlocked('db:chats:getOldestJournalDate', { resultWhenLocked: null }, getOldestJournalReflectionDate)
  handleWhenUnlocked('db:chats:list', { resultWhenLocked: [] }, chats.listChats)
  handleWhenUnlocked('db:chats:getById', { resultWhenLocked: null }, chats.getChatById)

  handleWhenUnlocked('db:chats:create', { errorWhenLocked: 'No active user' }, (payload) => {
    // The persona id is taken out because it may be replaced by the default. The other fields are
    // passed on as parsed.
    const { personaId, ...chat } = parseIpcPayload('db:chats:create', chatCreateSchema, payload)
    return chats.createChat({ ...chat, personaId: selectablePersonaIdOrDefault(personaId) })
  })
  handleWhenUnlocked('db:chats:rename', WHEN_LOCKED, (id, change) => {
    // The chat is checked before the new name, so an unknown chat is reported even if the name is
    // also invalid.
    requireChat(id)
    return chats.updateChatName(id, parseIpcPayload('db:chats:rename', chatRenameSchema, change).name)
  })
  handleWhenUnlocked('db:chats:updateModel', WHEN_LOCKED, (id, change) => {
    requireChat(id)
    return chats.updateChatModel(id, parseIpcPayload('db:chats:updateModel', chatModelUpdateSchema, change).model)
  })
  handleWhenUnlocked('db:chats:updatePersona', WHEN_LOCKED, (id, change) => {
    requireChat(id)
    const { personaId } = parseIpcPayload('db:chats:updatePersona', chatPersonaUpdateSchema, change)
    // A new chat falls back to the default persona, but a change to a persona that cannot be
    // selected is refused, so the chat keeps its present one.
    if (!isSelectableReflectionPersonaId(personaId)) throw new Error('Persona not found')
    return chats.updateChatPersona(id, personaId)
  })
  handleWhenUnlocked('db:chats:updateJournalMemory', WHEN_LOCKED, (id, change) => {
    requireChat(id)
    const { enabled } = parseIpcPayload('db:chats:updateJournalMemory', chatJournalMemoryUpdateSchema, change)
    // Keeps the setting the same for the whole reply. The check comes before the update, so a
    // refused change stores nothing.
    if (getReflectionTurnManager().isAnswering(id)) {
      throw new Error('Wait for the reply to finish before changing journal memory')
    }
    // Returns only the id and the two updated fields, not the whole chat.
    const { journal_memory_enabled, updated_at } = chats.updateChatJournalMemory(id, enabled)
    return { id, journal_memory_enabled, updated_at }
  })
  handleWhenUnlocked('db:chats:bumpUpdatedAt', WHEN_LOCKED, (id) => {
    requireChat(id)
    chats.bumpChatUpdatedAt(id)
    return { success: true }
  })
  handleWhenUnlocked('db:chats:delete', WHEN_LOCKED, (id) => {
    // There are two ways to this error: the chat is not found, or the deletion reports that it
    // changed nothing.
    if (!chats.softDeleteChat(requireChat(id).id)) throw new Error('Chat not found')
    // The reply is stopped only after the deletion has succeeded, so a failed deletion does not
    // interrupt it.
    getReflectionTurnManager().abortTurn(id)
    return { success: true }
  })
  handleWhenUnlocked('db:chats:getNewChatDraft', { resultWhenLocked: '' }, readNewChatDraft)
  handleWhenUnlocked('db:chats:saveNewChatDraft', { errorWhenLocked: 'No active user' }, (text) => {
    saveNewChatDraft(parseIpcPayload('db:chats:saveNewChatDraft', unsentTextSchema, text))
  })
}

/** Returns the reflection with this id, or throws an error. The id comes from a page, which can send any value. */
export function requireChat(id: unknown): ChatRecord {
  // An id that is not a string never reaches the database and gives the same error as an unknown
  // one.
  const chat = typeof id === 'string' ? chats.getChatById(id) : null
  if (!chat) throw new Error('Chat not found')
  return chat
}
