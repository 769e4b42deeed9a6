import type { SyncConfig } from '#config/environment.ts'
import { createEvent } from '#services/in-process-event.ts'
import { createLogger } from '#services/logging/logger.ts'
import type { SyncResult } from '#services/sync/worker-messages.ts'
import type { SyncStatusPayload } from '#shared/sync-status.ts'
import { onLocalWrite } from '../db-ops/records.ts'
import { deferJournalUpdates } from './defer-journal-update.ts'

const log = createLogger('SyncManager')

/** Keeps the journal and its encrypted copy on the backend alike, one short-lived worker at a time. */
export interface SyncManager {
  initialize(userId: string, accessToken: string): void
  stop(): void
  updateAccessToken(accessToken: string): void
  /** After every committed local write. */
  onLocalChange(): void
  /** Whether what other devices wrote is known by now; waits for a cycle when there was none yet. */
  ensureSyncedBeforeAnalysis(): Promise<boolean>
  /** Sync holds back while the user writes. */
  notifyWritingActivity(source: string): void
  forceSync(): Promise<SyncResult>
  retryJournalUpdate(): Promise<SyncResult>
  continueOfflineDuringUpdate(): void
  getStatus(): SyncStatusPayload['status']
  getLastSyncCompletedAt(): string | null
  notifyStatusChange(): void
  hasActiveSyncWorker(): boolean
  /** Pulls the user's whole journal into the open, empty database. */
  restoreBeforeUnlock(userId: string, accessToken: string): Promise<SyncResult>
}

const syncCompleted = createEvent<SyncResult>('sync-completed')

/** Derived work that waits for other devices hears here of every cycle after which only photos can be missing. */
export const onSyncCompleted = syncCompleted.on

let syncManager: SyncManager | null = null
let subscriptions: (() => void)[] = []

/**
 * Will create the process's one manager, which syncs after changes and every minute. Until then there is none: a manager
 * that only pretends would let a failed migration replace a journal that nothing can restore.
 */
export function initSyncManager(_configuration: SyncConfig): SyncManager | null {
  shutdownSyncManager()
  subscriptions = [deferJournalUpdates(), onLocalWrite(announceLocalWrite)]
  return syncManager
}

function announceLocalWrite(write: string) {
  try {
    syncManager?.onLocalChange()
  } catch (error) {
    log.warn(`Committed ${write} could not notify background work`, { error })
  }
}

export function getSyncManager(): SyncManager | null {
  return syncManager
}

export function shutdownSyncManager(): void {
  for (const unsubscribe of subscriptions) unsubscribe()
  subscriptions = []
  syncManager?.stop()
  syncManager = null
}
