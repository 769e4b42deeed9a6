/*
 * Passes the windows' sync requests to the current sync manager and turns its results into plain
 * answers. The manager can be absent, so status and result requests have fallback values. Counting
 * unsynced rows reads the journal's tables directly, without the manager, and so needs an unlocked
 * journal.
 */
import { createLogger } from '#services/logging/logger.ts'
import { NO_OPEN_JOURNAL } from '../db/connection.ts'
import { onWindowMessage } from '../ipc/messages.ts'
import { handleEvenWhenLocked, handleWhenUnlocked } from '../ipc/requests.ts'
import { getSyncManager } from '../sync/sync-manager.ts'
import { countUnsyncedByTable } from '../sync/sync-store.ts'

const log = createLogger('SyncIPC')

export function registerSyncManagerHandlers(): void {
  handleEvenWhenLocked('sync:retryJournalUpdate', async () => {
    const result = await getSyncManager()?.retryJournalUpdate()
    // Without a manager the answer is `{ success: false, outcome: 'failed' }`, not an error.
    return { success: result?.success ?? false, outcome: result?.outcome ?? 'failed' }
  })

  handleEvenWhenLocked('sync:continueOfflineDuringUpdate', () => {
    getSyncManager()?.continueOfflineDuringUpdate()
    return { success: true }
  })

  onWindowMessage('sync:writing-activity', (activity) => {
    // A page can send null here in spite of the declared type, hence the `?.`.
    getSyncManager()?.notifyWritingActivity(activity?.source ?? 'unknown')
  })

  handleEvenWhenLocked('sync:getStatus', () => {
    const manager = getSyncManager()
    return { status: manager?.getStatus() ?? 'idle', lastSyncCompletedAt: manager?.getLastSyncCompletedAt() ?? null }
  })

  handleEvenWhenLocked('sync:forceSync', async () => {
    const result = await getSyncManager()?.forceSync()
    const { success, outcome } = result ?? { success: false, outcome: 'failed' }
    // Only the outcome 'failed' gets an error text. Other outcomes are passed on without one,
    // whatever `success` says.
    if (outcome !== 'failed') return { success, outcome }
    return { success, outcome, error: "Orvale couldn't sync right now. Please try again." }
  })

  handleWhenUnlocked('sync:countUnsynced', { resultWhenLocked: { success: false, error: NO_OPEN_JOURNAL } }, () => {
    // Catching the error keeps the request from rejecting, so the page gets the same answer shape
    // as while locked.
    try {
      return { success: true, counts: countUnsyncedByTable() }
    } catch (error) {
      log.error('Failed to count unsynced rows', { error })
      return { success: false, error: String(error) }
    }
  })
}
