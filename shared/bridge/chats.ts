import type { UnsentQuestionRow } from '#db/records/local-state.ts'
import type { ChatMessageRow, ChatRow, ReflectionPersonaRow } from '#db/records/reflections.ts'
import type {
  ChatListItem,
  ChatMessageRecord,
  ChatRecord,
  EntryReflectionListItem,
  JournalReflectionItem,
  MessagePage,
  RewindState,
} from '../chats.ts'
import type { DayKey } from '../day-key.ts'
import type { ReflectModel } from '../models.ts'

export interface ChatRequests {
  'db:chats:listJournal': (range: { fromDate: DayKey; toDate: DayKey }) => JournalReflectionItem[]
  'db:chats:getOldestJournalDate': () => DayKey | null
  'db:chats:list': () => ChatListItem[]
  'db:chats:getById': (id: string) => ChatRecord | null
  /** With its first question, in place of what was typed for a new one. `chat:turn:start` has it answered. */
  'db:chats:create': (chat: {
    model: ReflectModel
    name?: string | null
    personaId?: string
    journalMemoryEnabled?: boolean
    prompt: string
  }) => { chat: ChatRow; prompt: ChatMessageRow }
  'db:chats:rename': (id: string, change: { name: string }) => ChatRow
  'db:chats:updateModel': (id: string, change: { model: ReflectModel }) => ChatRow
  'db:chats:updatePersona': (id: string, change: { personaId: string }) => ChatRow
  'db:chats:updateJournalMemory': (
    id: string,
    change: { enabled: boolean },
  ) => Pick<ChatRow, 'id' | 'journal_memory_enabled' | 'updated_at'>
  'db:chats:bumpUpdatedAt': (id: string) => { success: true }
  'db:chats:delete': (id: string) => { success: true }
  /** What stands in the composer of a reflection that is yet to begin. */
  'db:chats:getNewChatDraft': () => string
  'db:chats:saveNewChatDraft': (text: string) => void
}

export interface ChatMessageRequests {
  'db:chatMessages:listByChatId': (chatId: string, page?: MessagePage) => ChatMessageRecord[]
  'db:chatMessages:append': (message: {
    chat_id: string
    role: ChatMessageRow['role']
    message_kind?: ChatMessageRow['message_kind']
    content: string
    model?: ReflectModel | null
  }) => ChatMessageRow
  /** What stands in the composer. */
  'db:chatMessages:getUnsent': (chatId: string) => string
  'db:chatMessages:saveUnsent': (chatId: string, text: string) => void
  /** Deletes this message and all later ones. */
  'db:chatMessages:deleteFrom': (
    chatId: string,
    messageId: string,
    preserveEntryExcerpt?: boolean,
  ) => { deleted: number }
  'db:chatMessages:getRewind': (chatId: string) => RewindState | null
  /** `composerText` is given back when the rewind is abandoned. */
  'db:chatMessages:stageRewind': (chatId: string, messageId: string, composerText: string) => RewindState
  'db:chatMessages:updateRewindDraft': (chatId: string, messageId: string, draft: string) => void
  'db:chatMessages:restoreRewind': (chatId: string) => { draft: string }
  'db:chatMessages:commitRewind': (
    chatId: string,
    messageId: string,
    draft: string,
    model?: ReflectModel | null,
  ) => ChatMessageRow
}

export interface EntryReflectionRequests {
  'db:entryReflections:listByEntryId': (entryId: string) => EntryReflectionListItem[]
  'db:entryReflections:create': (reflection: {
    entry_id: string
    model: ReflectModel
    persona_id?: string
    journal_memory_enabled?: boolean
    prompt: string
  }) => { reflection: EntryReflectionListItem; promptMessageId: string }
  'db:entryReflections:delete': (id: string) => { success: boolean }
  /** What stands in the composers of reflections that are yet to begin beside a day. */
  'db:entryReflections:listUnsent': (day: DayKey) => UnsentQuestionRow[]
  'db:entryReflections:saveUnsent': (question: UnsentQuestionRow) => void
}

/** Only personas that the user wrote; the built-in ones live in code. */
export interface ReflectionPersonaRequests {
  'db:reflectionPersonas:list': () => ReflectionPersonaRow[]
  'db:reflectionPersonas:create': (persona: { name: string; instructions: string }) => ReflectionPersonaRow
  'db:reflectionPersonas:update': (persona: { id: string; name: string; instructions: string }) => ReflectionPersonaRow
  'db:reflectionPersonas:delete': (persona: { id: string }) => { success: true; resetReflectionCount: number }
}
