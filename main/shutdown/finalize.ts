import { createLogger } from '#services/logging/logger.ts'
import { shutdownAnalysisManager } from '../analysis/analysis-manager.ts'
import { stopServiceStatusMonitor } from '../app-state/service-status.ts'
import { getReflectionTurnManager } from '../chat/turn-manager.ts'
import { closeDatabase } from '../db/connection.ts'
import { desktop } from '../desktop.ts'
import { teardownMetadataReporter } from '../lifecycle/metadata-report.ts'
import { teardownWorkerLifecycle } from '../lifecycle/workers.ts'
import { shutdownSyncManager } from '../sync/sync-manager.ts'
import { shutdownSynthesisManager } from '../synthesis/synthesis-manager.ts'
import { runCleanupSteps } from './run-cleanup-steps.ts'

const log = createLogger('AppLifecycle')

let finalizing: Promise<void> | null = null

/**
 * Stops all services and ends the process. Further calls return the promise of the first one. If a service can't be
 * stopped, the others are stopped all the same, so that no worker process stays alive with the journal's key.
 */
export function finalizeQuitAndExit(): Promise<void> {
  finalizing ??= stopServicesAndExit()
  return finalizing
}

async function stopServicesAndExit(): Promise<void> {
  const steps = [
    () => getReflectionTurnManager().interruptActiveTurns(),
    stopServiceStatusMonitor,
    teardownWorkerLifecycle,
    teardownMetadataReporter,
    shutdownAnalysisManager,
    shutdownSynthesisManager,
    shutdownSyncManager,
    closeDatabase,
    () => desktop().exit(),
  ]
  await runCleanupSteps(log, 'Error during quit cleanup', steps)
  process.exit(0)
}
