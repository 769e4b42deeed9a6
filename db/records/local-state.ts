// None of these tables leaves the device.

/** `sync_state`: how far each synced table has been pulled; the row "__gc_epoch__" holds only `gc_epoch`. */
export interface SyncStateRow {
  table_name: string
  last_remote_updated_at: string | null
  last_remote_id: string | null
  gc_epoch: string | null
}

/** A row of `sync_state` that stands while threads have been pulled whose relations are still to come. */
export const RELATIONS_AWAITED = '__relations_awaited__'

/** `unsynced_days`: what device and backend last had in common of a day, so that two texts of it can be joined. */
export interface UnsyncedDayRow {
  entry_id: string
  /** Null when the day was empty, deleted or unknown to the backend. */
  common_text: string | null
  /** What was sent last, "[]" for an empty day. It may have arrived although nobody confirmed it. */
  pushed_text: string | null
}

/** `joined_days`: days whose images and analysis still have to follow what another device did to the text. */
export interface JoinedDayRow {
  entry_id: string
}

/** `gained_relations`: what a thread's profile does not know yet. */
export interface GainedRelationRow {
  relation_id: string
  thread_id: string
}

/** `unreadable_fields`: what this device can't decrypt and must not push over, since others may still read it. */
export interface UnreadableFieldRow {
  table_name: string
  row_id: string
  field: string
}

/** `local_backfills`: one-time repairs of local data that are done. */
export interface LocalBackfillRow {
  id: string
  completed_at: string
}

/** `own_words`: added to the dictionary by the user. */
export interface OwnWordRow {
  word: string
}

/** `refused_months`: months for whose chapters the model gave no usable answer, and which have paused the AI for it once. */
export interface RefusedMonthRow {
  month_key: string
}

/** `new_chat_draft`: what was typed to begin a reflection and not sent yet, in one row or none. */
export interface NewChatDraftRow {
  text: string
}

/** `unsent_messages`: what was typed in a reflection and not sent yet. */
export interface UnsentMessageRow {
  reflection_id: string
  text: string
}

/** `unsent_questions`: what was typed to begin reflections beside a day and not sent yet, by the tab that it stands in. */
export interface UnsentQuestionRow {
  entry_date: string
  draft_id: string
  text: string
}

/** `change_logs`: the feed that tells the window what changed, written mostly by triggers. */
export interface ChangeLogRow {
  /** Rises strictly; never used twice. */
  id: number
  table_name: string
  entity_id: string | null
  entry_id: string | null
  entry_date: string | null
  moment_id: string | null
  thread_id: string | null
  /** A soft deletion is an "upsert", or a "status_change" of an entry; "delete" means that the row is gone. */
  action: 'upsert' | 'status_change' | 'delete'
  /** "YYYY-MM-DD HH:MM:SS" in UTC, as SQLite writes it. */
  created_at: string
  /** ISO 8601; null until the window has read the row. */
  processed_at: string | null
}
