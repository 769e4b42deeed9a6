import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
import type { DayKey } from './day-key.ts'

/** New reflections are all of the first kind; the second is the older form of one begun from an entry. */
export const CHAT_KINDS = ['reflection', 'entry_reflection'] as const

/** "trigger" is the older form of the message that opens a reflection on an entry. */
export const CHAT_MESSAGE_KINDS = ['message', 'trigger'] as const

/** The rolling summary stays in the main process. */
export type ChatRecord = Omit<ChatRow, 'summary' | 'summary_up_to_message_id'>

export type ChatMessageRecord = Omit<ChatMessageRow, 'deleted_at' | 'sync_status'>

/** A long reflection is read in parts, the last one first. */
export interface MessagePage {
  /** Id of the first message of the part that follows. */
  before?: string | undefined
  limit?: number
}

export const CHAT_NAME_MAX_LENGTH = 200

export type ChatListItem = Pick<ChatRow, 'id' | 'name' | 'model' | 'persona_id' | 'updated_at'> & {
  preview: string | null
  /** The newest answer, while the user has not seen it. */
  unseen_assistant_message_id: string | null
}

/** A reflection on a day of the journal. */
export interface JournalReflectionItem {
  reflectionId: string
  title: string | null
  date: DayKey
  messageId: string
  activityAt: string
  excerpt: string
  excerptSource: 'entry' | 'assistant' | 'message'
}

/** A prompt that is being rewritten; what followed it is hidden until the rewind is sent or given up. */
export interface RewindState {
  messageId: string
  originalContent: string
  messageKind: 'message' | 'entry_excerpt'
  draft: string
  /** What the composer held before. */
  previousDraft: string
  entryDate: DayKey | null
  /** The rewound prompt first. */
  hiddenMessageIds: string[]
}

/** The newest answer of a reflection, which the user has not seen yet. */
export interface ReflectionAttention {
  reflectionId: string
  assistantMessageId: string
  createdAt: string
}

/** The part of an entry that a reflection was begun on. */
export interface EntryReflectionAnchorContext {
  version: 1 | 2 | 3
  startBlockId: string
  endBlockId: string
  focusBlockIds: string[]
  /** All blocks of the entry at that time. */
  documentBlockIds: string[]
  blockFingerprints: { id: string; fingerprint: string }[]
  excerpt: string
  focusedMarkdown: string
  entryRevision: string
}

export type EntryReflectionListItem = Pick<
  ChatRow,
  'id' | 'name' | 'model' | 'persona_id' | 'journal_memory_enabled' | 'created_at' | 'updated_at'
> & {
  entry_id: string
  anchor_context: EntryReflectionAnchorContext | null
}
