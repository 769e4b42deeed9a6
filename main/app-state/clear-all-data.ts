import { createLogger } from '#services/logging/logger.ts'
import { clearAllAppData } from '../caches/user-cache.ts'
import { clearDEK } from '../crypto/unlocked-key.ts'
import { closeDatabase } from '../db/connection.ts'
import { runEach } from '../shutdown/run-each.ts'
import { stopBackgroundWork } from '../shutdown/stop-background-work.ts'
import { recomputeAppState } from './app-state.ts'

const log = createLogger('AppStateIPC')

/**
 * Makes this device nobody's. Whatever still works for the old account ends first, or it would go on writing into the
 * journal of the next one. Only data that could not be deleted is a failure.
 */
export async function clearAllData(): Promise<void> {
  log.info('Clearing all app data')
  await runEach(log, 'Error while clearing all app data', [stopBackgroundWork, clearDEK, closeDatabase])
  try {
    clearAllAppData()
  } finally {
    recomputeAppState()
  }
}
