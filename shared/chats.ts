import type { ChatMessageRow, ChatRow } from '#db/records/reflections.ts'
import type { DayKey } from './day-key.ts'

/**
 * All new reflections are of the kind "reflection". Older reflections on an entry are of the kind "entry_reflection".
 */
export const CHAT_KINDS = ['reflection', 'entry_reflection'] as const

/** In older reflections on an entry, the first message is a "trigger". It contains the text of the entry. */
export const CHAT_MESSAGE_KINDS = ['message', 'trigger'] as const

/** A reflection without the summary of its earlier messages, which only the main process needs. */
export type ChatRecord = Omit<ChatRow, 'summary' | 'summary_up_to_message_id'>

export type ChatMessageRecord = Omit<ChatMessageRow, 'deleted_at' | 'sync_status'>

/** Options for reading the messages of a long reflection page by page, from the newest to the oldest. */
export interface MessagePageOptions {
  /** The id of a message. The page contains the messages right before it. */
  before?: string | undefined
  limit?: number
}

export const CHAT_NAME_MAX_LENGTH = 200

export type ChatListItem = Pick<ChatRow, 'id' | 'name' | 'model' | 'persona_id' | 'updated_at'> & {
  preview: string | null
  /** The id of the newest reply, if the user hasn't seen it yet. */
  unseen_assistant_message_id: string | null
}

/** A reflection as it is listed under a day. It appears under each day on which it was continued. */
export interface JournalReflectionItem {
  reflectionId: string
  title: string | null
  date: DayKey
  messageId: string
  activityAt: string
  excerpt: string
  excerptSource: 'entry' | 'assistant' | 'message'
}

/**
 * An earlier prompt that the user is rewriting. The messages after it are hidden until the user sends the new prompt or
 * cancels.
 */
export interface RewindState {
  messageId: string
  originalContent: string
  messageKind: 'message' | 'entry_excerpt'
  draft: string
  /** The text that was in the composer before the user began to rewrite the prompt. */
  previousDraft: string
  entryDate: DayKey | null
  /** The ids of the prompt and of all messages after it. */
  hiddenMessageIds: string[]
}

/** The newest reply of a reflection, if the user hasn't seen it yet. */
export interface ReflectionAttention {
  reflectionId: string
  assistantMessageId: string
  createdAt: string
}

/** The part of an entry that a reflection is about. */
export interface EntryReflectionAnchorContext {
  version: 1 | 2 | 3
  startBlockId: string
  endBlockId: string
  focusBlockIds: string[]
  /** The ids of all blocks that the entry had when the reflection began. */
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
