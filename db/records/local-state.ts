// The types of the rows in tables that exist only on this device and are never synced.

/**
 * Row of `sync_state`: the last row of a synced table that this device has pulled. The next pull continues from there.
 * The special row "__gc_epoch__" contains only a time, in `gc_epoch`: rows that were deleted before that time have been
 * removed from this device permanently.
 */
export interface SyncStateRow {
  table_name: string
  last_remote_updated_at: string | null
  last_remote_id: string | null
  gc_epoch: string | null
}

/**
 * Name of a special row in `sync_state`. The row is added when threads are pulled, and deleted when all their relations
 * are pulled, too. Until then, threads without relations must not be deleted.
 */
export const RELATIONS_AWAITED = '__relations_awaited__'

/**
 * Row of `unsynced_days`: a day with changes that aren't on the backend yet. If another device has changed the same
 * day, these texts are needed to merge the two versions.
 */
export interface UnsyncedDayRow {
  entry_id: string
  /**
   * The text before the changes, as it is also stored on the backend. Null if the day was empty, deleted or not on the
   * backend.
   */
  common_text: string | null
  /**
   * The text that was pushed last, or "[]" for an empty day. The backend may have stored it even if this device never
   * got the confirmation.
   */
  pushed_text: string | null
}

/**
 * Row of `joined_days`: a day whose text was merged with that of another device. Its images and its analysis still have
 * to be adapted to the merged text.
 */
export interface JoinedDayRow {
  entry_id: string
}

/**
 * Row of `gained_relations`: a moment was linked to a thread after the thread's profile was written. The next profile
 * has to include this moment.
 */
export interface GainedRelationRow {
  relation_id: string
  thread_id: string
}

/**
 * Row of `unreadable_fields`: a field that this device can't decrypt. Pushes leave it out, because other devices may
 * still be able to read its value on the backend.
 */
export interface UnreadableFieldRow {
  table_name: string
  row_id: string
  field: string
}

/** Row of `local_backfills`: a one-time upgrade of the journal's data. The row is added when the upgrade is done. */
export interface LocalBackfillRow {
  id: string
  completed_at: string
}

/** Row of `own_words`: a word that the user has added to the dictionary. */
export interface OwnWordRow {
  word: string
}

/**
 * Row of `refused_months`: a month for which the AI could not write a chapter. This has paused all AI work. If the same
 * month fails again, nothing is paused.
 */
export interface RefusedMonthRow {
  month_key: string
}

/** Row of `new_chat_draft`: the unsent first message of a new reflection. The table has at most one row. */
export interface NewChatDraftRow {
  text: string
}

/** Row of `unsent_messages`: an unsent message in an existing reflection. */
export interface UnsentMessageRow {
  reflection_id: string
  text: string
}

/**
 * Row of `unsent_questions`: an unsent first message of a new reflection about a day. Each of these messages has its
 * own tab beside the entry. `draft_id` identifies the tab.
 */
export interface UnsentQuestionRow {
  entry_date: string
  draft_id: string
  text: string
}

/**
 * Row of `change_logs`: a change in the journal. Most rows are written by triggers. The page reads them to refresh what
 * it shows.
 */
export interface ChangeLogRow {
  /** Later changes have higher ids. An id is never used twice. */
  id: number
  table_name: string
  entity_id: string | null
  entry_id: string | null
  entry_date: string | null
  moment_id: string | null
  thread_id: string | null
  /**
   * "delete" means that the row was removed from its table. A soft deletion is logged as an "upsert", or as a
   * "status_change" if it is an entry.
   */
  action: 'upsert' | 'status_change' | 'delete'
  /** "YYYY-MM-DD HH:MM:SS" in UTC, as SQLite writes it. */
  created_at: string
  /** When the page has read this row, as ISO 8601. Null before that. */
  processed_at: string | null
}
