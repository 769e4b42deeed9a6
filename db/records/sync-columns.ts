/** The values of the column `sync_status`. Both "dirty" and "syncing" rows count as unsynced. */
export const SYNC_STATUS = {
  /** The row is the same as on the backend. */
  SYNCED: 'synced',
  /** The row was changed on this device, and the change isn't pushed yet. */
  DIRTY: 'dirty',
  /** The row is being pushed. */
  SYNCING: 'syncing',
} as const

type SyncStatus = (typeof SYNC_STATUS)[keyof typeof SYNC_STATUS]

/**
 * The columns that all synced tables have. To delete a row, set `deleted_at` instead of removing it, so that the other
 * devices learn of the deletion.
 */
export interface SyncColumns {
  /**
   * Time of the last change, as ISO 8601 in UTC. After a push, this is exactly the text that the backend has returned.
   */
  updated_at: string
  deleted_at: string | null
  sync_status: SyncStatus
}
