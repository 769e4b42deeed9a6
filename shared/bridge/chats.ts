import type { UnsentQuestionRow } from '#db/records/local-state.ts'
import type { ChatMessageRow, ChatRow, ReflectionPersonaRow } from '#db/records/reflections.ts'
import type {
  ChatListItem,
  ChatMessageRecord,
  ChatRecord,
  EntryReflectionListItem,
  JournalReflectionItem,
  MessagePageOptions,
  RewindState,
} from '../chats.ts'
import type { DayKey } from '../day-key.ts'
import type { ReflectModel } from '../models.ts'

export interface ChatRequests {
  'db:chats:listJournal': (range: { fromDate: DayKey; toDate: DayKey }) => JournalReflectionItem[]
  'db:chats:getOldestJournalDate': () => DayKey | null
  'db:chats:list': () => ChatListItem[]
  'db:chats:getById': (id: string) => ChatRecord | null
  /**
   * Stores a new reflection with its first question, and deletes the unsent draft of that question. Afterwards, request
   * the AI's reply with `chat:turn:start`.
   */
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
  /** Returns the question that the user has typed for a new reflection, but not sent. */
  'db:chats:getNewChatDraft': () => string
  'db:chats:saveNewChatDraft': (text: string) => void
}

export interface ChatMessageRequests {
  'db:chatMessages:listByChatId': (chatId: string, page?: MessagePageOptions) => ChatMessageRecord[]
  'db:chatMessages:append': (message: {
    chat_id: string
    role: ChatMessageRow['role']
    message_kind?: ChatMessageRow['message_kind']
    content: string
    model?: ReflectModel | null
  }) => ChatMessageRow
  /** Returns the unsent text in the composer of this reflection. */
  'db:chatMessages:getUnsent': (chatId: string) => string
  'db:chatMessages:saveUnsent': (chatId: string, text: string) => void
  /** Deletes this message and all later ones. */
  'db:chatMessages:deleteFrom': (
    chatId: string,
    messageId: string,
    preserveEntryExcerpt?: boolean,
  ) => { deleted: number }
  'db:chatMessages:getRewind': (chatId: string) => RewindState | null
  /**
   * Prepares to replace a message and all later ones. `composerText` is what the user was typing before.
   * `restoreRewind` cancels the replacement, and returns this text.
   */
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
  /** Returns the questions about a day that the user has typed, but not sent. Each of them would begin a reflection. */
  'db:entryReflections:listUnsent': (day: DayKey) => UnsentQuestionRow[]
  'db:entryReflections:saveUnsent': (question: UnsentQuestionRow) => void
}

/** These requests only handle personas that the user has written. The built-in ones are defined in the code. */
export interface ReflectionPersonaRequests {
  'db:reflectionPersonas:list': () => ReflectionPersonaRow[]
  'db:reflectionPersonas:create': (persona: { name: string; instructions: string }) => ReflectionPersonaRow
  'db:reflectionPersonas:update': (persona: { id: string; name: string; instructions: string }) => ReflectionPersonaRow
  'db:reflectionPersonas:delete': (persona: { id: string }) => { success: true; resetReflectionCount: number }
}
