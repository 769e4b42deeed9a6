import { createLogger } from '#services/logging/logger.ts'
import { clearAllAppData } from '../caches/user-cache.ts'
import { clearDEK } from '../crypto/unlocked-key.ts'
import { closeDatabase } from '../db/connection.ts'
import { runCleanupSteps } from '../shutdown/run-cleanup-steps.ts'
import { stopBackgroundWork } from '../shutdown/stop-background-work.ts'
import { recomputeAppState } from './app-state.ts'

const log = createLogger('AppStateIPC')

/**
 * Deletes the journal and the account's data from this device. Background work is stopped first, or it would write into
 * the next user's journal. Throws only if the data couldn't be deleted, not if a step before that failed.
 */
export async function clearAllData(): Promise<void> {
  log.info('Clearing all app data')
  await runCleanupSteps(log, 'Error while clearing all app data', [stopBackgroundWork, clearDEK, closeDatabase])
  try {
    clearAllAppData()
  } finally {
    recomputeAppState()
  }
}
