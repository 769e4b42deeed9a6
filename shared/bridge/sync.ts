import type { SyncedTable } from '#db/records/synced-tables.ts'
import type { SyncOutcome, SyncStatusPayload } from '../sync-status.ts'
import type { Outcome } from './outcome.ts'

export interface SyncRequests {
  'sync:retryJournalUpdate': () => { success: boolean; outcome: SyncOutcome }
  'sync:continueOfflineDuringUpdate': () => { success: true }
  'sync:getStatus': () => SyncStatusPayload
  'sync:forceSync': () => { success: boolean; outcome: SyncOutcome; error?: string }
  /** Returns, for each table, how many rows the backend doesn't have yet. */
  'sync:countUnsynced': () => Outcome<{ counts: Record<SyncedTable, number> }>
}

export interface SyncMessages {
  /** Sent while the user is writing, which delays the next sync cycle. */
  'sync:writing-activity': (activity: WritingActivity) => void
}

export interface WritingActivity {
  source: string
}

export interface SyncNotices {
  'sync:status-changed': (status: SyncStatusPayload) => void
}
