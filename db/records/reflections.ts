import type { SyncColumns } from './sync-columns.ts'

/** `reflection_personas`: a persona that the user wrote. Built-in ones live in code. */
export interface ReflectionPersonaRow extends SyncColumns {
  id: string
  name: string
  instructions: string
}

/** `chats`: one reflection, free or begun from an entry. */
export interface ChatRow extends SyncColumns {
  id: string
  name: string | null
  model: string
  /** Rolling summary of the earlier conversation, which covers everything up to the message named below. */
  summary: string | null
  summary_up_to_message_id: string | null
  /** New reflections are all "reflection", those begun from an entry too. */
  kind: 'reflection' | 'entry_reflection'
  entry_id: string | null
  /** Empty in rows from before this column. */
  created_at: string
  /** JSON object that ties the reflection to blocks of its entry. */
  anchor_context: string | null
  /** A built-in persona or one of `reflection_personas`. */
  persona_id: string
  /** Whether the AI may read the journal here. */
  journal_memory_enabled: boolean
}

/** `chat_messages`: one message of a reflection. */
export interface ChatMessageRow extends SyncColumns {
  id: string
  chat_id: string
  role: 'user' | 'assistant'
  content: string
  model: string | null
  /** JSON list of references. */
  citations: string | null
  /** "trigger" is the older form of the message that opens a reflection on an entry. */
  message_kind: 'message' | 'trigger'
  /** JSON record of the work behind an answer. */
  work_log: string | null
}

/** `reflection_attention_state`, on this device only: the newest answer of a reflection has not been seen. */
export interface ReflectionAttentionRow {
  reflection_id: string
  assistant_message_id: string
  created_at: string
}

/** `reflection_rewind_state`, on this device only: a prompt that is being rewritten. */
export interface ReflectionRewindRow {
  reflection_id: string
  message_id: string
  original_content: string
  message_kind: 'message' | 'trigger'
  draft: string
  /** What the composer held before, given back when the rewind is abandoned. */
  previous_draft: string
  /** JSON array of the messages from the prompt on, as they stood when the rewind began. */
  tail_snapshot: string
}
