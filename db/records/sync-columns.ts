/** Where a synced row stands. A row counts as unsynced while it is dirty or syncing. */
export const SYNC_STATUS = {
  /** The row equals the copy on the backend. */
  SYNCED: 'synced',
  /** The row holds a local change that has not been pushed. */
  DIRTY: 'dirty',
  /** A push that is under way has claimed the row. */
  SYNCING: 'syncing',
} as const

type SyncStatus = (typeof SYNC_STATUS)[keyof typeof SYNC_STATUS]

/** What each of the 17 synced tables carries. Deleting such a row leaves it as a tombstone for the other devices. */
export interface SyncColumns {
  /** Last change, ISO 8601 in UTC; after a push exactly the text that the backend gave. */
  updated_at: string
  /** Null while the row is live. */
  deleted_at: string | null
  sync_status: SyncStatus
}
