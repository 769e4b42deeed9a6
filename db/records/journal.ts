import type { SyncColumns } from './sync-columns.ts'

// In all tables, days are written as "YYYY-MM-DD" in the user's time zone, ids are lower-case UUIDs, and times are ISO
// 8601 in UTC.

/**
 * Row of `entries`: the text of a day. A day never has more than one row: deleting an entry keeps its row, and writing
 * on that day restores it.
 */
export interface EntryRow extends SyncColumns {
  id: string
  /** The day. Unique among all rows, also the deleted ones. */
  entry_date: string
  /** The text as a JSON array of editor blocks. Null if the day is empty. */
  content: string | null
  is_finished: boolean
  word_count: number | null
}

/** Row of `entry_attachments`: an encrypted image in an entry. */
export interface EntryAttachmentRow extends SyncColumns {
  /** Also the name of the encrypted file on the disk. */
  id: string
  entry_id: string
  attachment_type: 'image'
  /** Path of the image in the backend's file storage. Unique. */
  storage_key: string
  /** JSON object that describes the stored image, such as its size. */
  metadata: string
  encryption_version: number
  analysis_status: 'not_analyzed' | 'analyzed'
  /** Increased by one whenever the image has to be matched with moments again. */
  analysis_revision: number
}

/** Row of `entry_analysis`: the state of an entry's analysis. An entry has at most one such row that isn't deleted. */
export interface EntryAnalysisRow extends SyncColumns {
  /** Also the id of this attempt to analyse the entry. */
  id: string
  entry_id: string
  status: 'idle' | 'running' | 'done' | 'failed'
  error: string | null
  version: number
}

/**
 * Row of `analysis_checkpoints`: the moments that the analysis has extracted from an entry, but not yet linked to
 * threads. If the analysis is interrupted, it continues with these moments. Not synced.
 */
export interface AnalysisCheckpointRow {
  entry_id: string
  /** Id of the row in `entry_analysis` for the analysis that extracted these moments. */
  attempt_id: string
  entry_revision: string
  /** JSON array of moment ids, in the order in which the moments were extracted. */
  moment_ids: string
  /** Milliseconds since the Unix epoch. */
  ready_at: number
  /** No longer used. Always false, except in some old rows. */
  discovery_done: boolean
}

/**
 * Row of `pinned_items`: an item that is pinned to the sidebar. Only the column that fits `item_type` is set:
 * `moment_id`, `thread_id`, `entry_date` or `chat_id`.
 */
export interface PinnedItemRow extends SyncColumns {
  id: string
  item_type: 'entry' | 'moment' | 'thread' | 'reflection'
  moment_id: string | null
  thread_id: string | null
  /** The day of a pinned entry. Entries are pinned by their day and not by their id. */
  entry_date: string | null
  chat_id: string | null
  position: number | null
}

/**
 * Row of `settings`. The table has only one row. Find it by `local_scope` and not by `id`, because each device may have
 * created it with another id.
 */
export interface SettingsRow extends SyncColumns {
  id: string
  first_day_of_week: 'sunday' | 'monday'
  /** JSON array of locale codes. */
  spellchecker_languages: string | null
  display_name: string | null
  local_scope: 'settings'
}
