import type { SyncColumns } from './sync-columns.ts'

/** Row of `reflection_personas`: a persona that the user has written. The built-in personas are in the code. */
export interface ReflectionPersonaRow extends SyncColumns {
  id: string
  name: string
  instructions: string
}

/** Row of `chats`: a reflection, which is a conversation with the AI. It may have been started from an entry. */
export interface ChatRow extends SyncColumns {
  id: string
  name: string | null
  model: string
  /** Summary of the older messages, up to and including the message `summary_up_to_message_id`. */
  summary: string | null
  summary_up_to_message_id: string | null
  /** "reflection" for all new rows, also for those that were started from an entry. */
  kind: 'reflection' | 'entry_reflection'
  entry_id: string | null
  /** Empty in rows that are older than this column. */
  created_at: string
  /** JSON object with the blocks of the entry that the reflection is about. */
  anchor_context: string | null
  /** Id of a built-in persona or of a row in `reflection_personas`. */
  persona_id: string
  /** Whether the AI may search and read the journal in this reflection. */
  journal_memory_enabled: boolean
}

export interface ChatMessageRow extends SyncColumns {
  id: string
  chat_id: string
  role: 'user' | 'assistant'
  content: string
  model: string | null
  /** JSON list of the sources that a reply refers to, such as moments. */
  citations: string | null
  /** "trigger" is an older format for the first message of a reflection about an entry. */
  message_kind: 'message' | 'trigger'
  /** JSON with the steps that the AI took for its reply, such as searches in the journal. */
  work_log: string | null
}

/** Row of `reflection_attention_state`: a reflection whose latest reply the user hasn't seen yet. Not synced. */
export interface ReflectionAttentionRow {
  reflection_id: string
  assistant_message_id: string
  created_at: string
}

/**
 * Row of `reflection_rewind_state`: a message that the user is rewriting. When the new version is sent, it replaces the
 * old message and all later messages. Not synced.
 */
export interface ReflectionRewindRow {
  reflection_id: string
  message_id: string
  original_content: string
  message_kind: 'message' | 'trigger'
  draft: string
  /** The text that was in the input field before. It is put back if the user cancels the rewriting. */
  previous_draft: string
  /** JSON array of the rewritten message and all later ones, as they were when the rewriting began. */
  tail_snapshot: string
}
