import { createLogger } from '#services/logging/logger.ts'
import { getAnalysisManager } from '../analysis/analysis-manager.ts'
import { getReflectionTurnManager } from '../chat/turn-manager.ts'
import { getSyncManager } from '../sync/sync-manager.ts'
import { getSynthesisManager } from '../synthesis/synthesis-manager.ts'
import { runCleanupSteps } from './run-cleanup-steps.ts'

const log = createLogger('ShutdownCoordinator')

/**
 * Stops all background work that writes into the journal. Call this before locking or deleting the journal. Everything
 * is stopped at the same time, because some work needs a while to end.
 */
export async function stopBackgroundWork(): Promise<void> {
  const stops = [
    () => getReflectionTurnManager().interruptActiveTurns(),
    () => getAnalysisManager()?.stop(),
    () => getSynthesisManager()?.stop(),
    () => getSyncManager()?.stop(),
  ]
  await Promise.all(stops.map((stop) => runCleanupSteps(log, 'Background work failed to stop', [stop])))
}
