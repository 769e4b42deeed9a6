export type SyncOutcome = 'success' | 'partial' | 'failed'

export interface SyncStatusPayload {
  status: 'idle' | 'syncing' | 'partial' | 'error'
  /** End of the last cycle that succeeded. */
  lastSyncCompletedAt: string | null
}
