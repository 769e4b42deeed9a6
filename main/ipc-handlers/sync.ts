import { createLogger } from '#services/logging/logger.ts'
import { onWindowMessage } from '../ipc/messages.ts'
import { handle } from '../ipc/requests.ts'
import { getSyncManager } from '../sync/sync-manager.ts'
import { countUnsyncedByTable } from '../sync/sync-store.ts'

const log = createLogger('SyncIPC')

export function registerSyncManagerHandlers(): void {
  handle('sync:retryJournalUpdate', async () => {
    const result = await getSyncManager()?.retryJournalUpdate()
    return { success: result?.success ?? false, outcome: result?.outcome ?? 'failed' }
  })

  handle('sync:continueOfflineDuringUpdate', () => {
    getSyncManager()?.continueOfflineDuringUpdate()
    return { success: true }
  })

  onWindowMessage('sync:writing-activity', (activity) => {
    getSyncManager()?.notifyWritingActivity(activity?.source ?? 'unknown')
  })

  handle('sync:getStatus', () => {
    const manager = getSyncManager()
    return { status: manager?.getStatus() ?? 'idle', lastSyncCompletedAt: manager?.getLastSyncCompletedAt() ?? null }
  })

  handle('sync:forceSync', async () => {
    const result = await getSyncManager()?.forceSync()
    const { success, outcome } = result ?? { success: false, outcome: 'failed' }
    if (outcome !== 'failed') return { success, outcome }
    return { success, outcome, error: "Orvale couldn't sync right now. Please try again." }
  })

  handle('sync:countUnsynced', () => {
    try {
      return { success: true, counts: countUnsyncedByTable() }
    } catch (error) {
      log.error('Failed to count unsynced rows', { error })
      return { success: false, error: String(error) }
    }
  })
}
