import { createLogger } from '#services/logging/logger.ts'
import { getAnalysisManager } from '../analysis/analysis-manager.ts'
import { getSyncManager } from '../sync/sync-manager.ts'
import { getSynthesisManager } from '../synthesis/synthesis-manager.ts'

const log = createLogger('ShutdownCoordinator')

/** Before a journal is locked or deleted, nobody may go on writing into it. One that fails to stop keeps no other running. */
export async function stopBackgroundWork(): Promise<void> {
  const stops = await Promise.allSettled([
    (async () => getAnalysisManager()?.stop())(),
    (async () => getSynthesisManager()?.stop())(),
    (async () => getSyncManager()?.stop())(),
  ])
  for (const stop of stops) {
    if (stop.status === 'rejected') log.error('Background work failed to stop', { error: stop.reason })
  }
}
