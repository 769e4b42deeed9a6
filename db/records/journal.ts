import type { SyncColumns } from './sync-columns.ts'

// Days are "YYYY-MM-DD" in the user's calendar, identifiers are lower-case UUIDs, times are ISO 8601 in UTC.

/** `entries`: one row a calendar day for the life of the file; a deleted day keeps its row and is revived in place. */
export interface EntryRow extends SyncColumns {
  id: string
  /** Unique over live and deleted rows. */
  entry_date: string
  /** The editor document, a JSON array of blocks; null when the day is empty. */
  content: string | null
  is_finished: boolean
  word_count: number | null
}

/** `entry_attachments`: one encrypted image of an entry. */
export interface EntryAttachmentRow extends SyncColumns {
  /** Also names the encrypted file. */
  id: string
  entry_id: string
  attachment_type: 'image'
  /** Object path in the backend's bucket, unique. */
  storage_key: string
  /** JSON object that describes the normalised image. */
  metadata: string
  encryption_version: number
  analysis_status: 'not_analyzed' | 'analyzed'
  /** Raised by one each time the image is queued for matching again. */
  analysis_revision: number
}

/** `entry_analysis`: the analysis state of an entry; at most one live row an entry. */
export interface EntryAnalysisRow extends SyncColumns {
  /** Also identifies the analysis attempt. */
  id: string
  entry_id: string
  status: 'idle' | 'running' | 'done' | 'failed'
  /** Null unless the analysis failed. */
  error: string | null
  version: number
}

/** `analysis_checkpoints`, on this device only: what was extracted from an entry and still waits to be linked. */
export interface AnalysisCheckpointRow {
  entry_id: string
  /** The `entry_analysis` row of the attempt. */
  attempt_id: string
  entry_revision: string
  /** JSON array of moment ids in the order of extraction. */
  moment_ids: string
  /** Milliseconds since the Unix epoch. */
  ready_at: number
  /** Always false by now; true in some older files. */
  discovery_done: boolean
}

/** `pinned_items`: one item pinned to the sidebar. Exactly the column that goes with `item_type` is set. */
export interface PinnedItemRow extends SyncColumns {
  id: string
  item_type: 'entry' | 'moment' | 'thread' | 'reflection'
  moment_id: string | null
  thread_id: string | null
  /** An entry pin names the day, not the row. */
  entry_date: string | null
  chat_id: string | null
  position: number | null
}

/** `settings`: a single row, found by its `local_scope`, never by its id. */
export interface SettingsRow extends SyncColumns {
  id: string
  first_day_of_week: 'sunday' | 'monday'
  /** JSON array of locale codes. */
  spellchecker_languages: string | null
  display_name: string | null
  local_scope: 'settings'
}
