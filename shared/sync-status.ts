export type SyncOutcome = 'success' | 'partial' | 'failed'

export interface SyncStatusPayload {
  status: 'idle' | 'syncing' | 'partial' | 'error'
  /** When the last successful sync cycle ended. */
  lastSyncCompletedAt: string | null
}
