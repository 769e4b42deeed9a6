// None of these tables leaves the device.

/** `sync_state`: how far each synced table has been pulled; the row "__gc_epoch__" holds only `gc_epoch`. */
export interface SyncStateRow {
  table_name: string
  last_remote_updated_at: string | null
  last_remote_id: string | null
  gc_epoch: string | null
}

/** `local_backfills`: one-time repairs of local data that are done. */
export interface LocalBackfillRow {
  id: string
  completed_at: string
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
