import { isDev } from '#config/environment.ts'
import type { AnalysisReset } from '#shared/bridge/analysis.ts'
import { errorText } from '#shared/error-text.ts'
import { type AnalysisManager, getAnalysisManager } from '../analysis/analysis-manager.ts'
import { getActiveUserId } from '../db/connection.ts'
import {
  type AnalysisResetResult,
  getActiveAnalysisJobCount,
  getAnalysisResetEntries,
  getOutdatedAnalysisRows,
  resetAllAnalysesToDrafts,
  resetOutdatedAnalyses,
} from '../db-ops/entry-analysis.ts'
import { handle, handleAlways } from '../ipc/requests.ts'

const UNLOCK_TO_RETRY = 'Unlock the journal to retry analysis.'
const DEVELOPMENT_ONLY = 'Analysis testing controls are available only in development.'

export function registerAnalysisHandlers(): void {
  handle('analysis:retryPending', { refusal: UNLOCK_TO_RETRY }, () => {
    const manager = managerOfActiveUser()
    if (!manager) throw new Error(UNLOCK_TO_RETRY)
    manager.retryPending()
  })

  // While the journal is locked, these two still say how the work stands, and nothing of the journal.
  handleAlways('analysis:getActivityStatus', () => {
    const manager = managerOfActiveUser()
    const activeJobCount = manager ? getActiveAnalysisJobCount() + manager.getAuxiliaryJobCount() : 0
    const pauseReason = getAnalysisManager()?.getPauseReason() ?? null
    return { activeJobCount, isAnalyzing: activeJobCount > 0, pauseReason }
  })

  handleAlways('analysis:getEntrySchedulingStatuses', (days) =>
    Array.isArray(days) ? (getAnalysisManager()?.getEntrySchedulingStatuses(days) ?? {}) : {},
  )

  const refuseRetry = (error: string) => ({ success: false, queued: false, error })
  const lockedRetry = refuseRetry('The journal must be unlocked before retrying analysis.')
  handle('analysis:retryEntry', { locked: lockedRetry }, (entryId) => {
    if (typeof entryId !== 'string' || !entryId.trim()) return refuseRetry('An entry is required to retry analysis.')
    const manager = managerOfActiveUser()
    if (!manager) return lockedRetry
    try {
      return manager.retryEntry(entryId.trim())
    } catch (error) {
      return refuseRetry(errorText(error, 'Could not retry analysis.'))
    }
  })

  handle('analysis:getOutdatedCount', () => ({ count: getOutdatedAnalysisRows().length }))
  const lockedRebuild = refuseReset('The journal must be unlocked before rebuilding analyses.')
  handle('analysis:resetOutdated', { locked: lockedRebuild }, () => {
    const refusals = {
      busy: 'Wait for the current analysis queue to finish before rebuilding older analyses.',
      failed: 'Could not rebuild older analyses.',
    }
    return reset(refusals, async () => {
      const result = await resetOutdatedAnalyses()
      if (result.entryIds.length > 0) getAnalysisManager()?.scheduleFinishedEntries(result.entryIds)
      return result
    })
  })

  handle('analysis:getAnalyzedEntryCount', () => {
    if (!isDev) throw new Error(DEVELOPMENT_ONLY)
    return { count: getAnalysisResetEntries().length }
  })
  const lockedReset = refuseReset('The journal must be unlocked before resetting analyzed entries.')
  handle('analysis:resetAllToDrafts', { locked: lockedReset }, () => {
    if (!isDev) return refuseReset(DEVELOPMENT_ONLY)
    const refusals = {
      busy: 'Wait for the current analysis queue to finish before resetting analyzed entries.',
      failed: 'Could not reset analyzed entries.',
    }
    return reset(refusals, resetAllAnalysesToDrafts)
  })
}

/** While analysis has work, a reset would take that away from under it. */
async function reset(
  refusals: Record<'busy' | 'failed', string>,
  run: () => Promise<AnalysisResetResult>,
): Promise<AnalysisReset> {
  if (getAnalysisManager()?.hasScheduledAnalysisWork()) return refuseReset(refusals.busy)
  try {
    return { success: true, resetCount: (await run()).entryIds.length }
  } catch (error) {
    return refuseReset(errorText(error, refusals.failed))
  }
}

const refuseReset = (error: string): AnalysisReset => ({ success: false, resetCount: 0, error })

/** The manager may still belong to who used this device before. */
function managerOfActiveUser(): AnalysisManager | null {
  const userId = getActiveUserId()
  const manager = getAnalysisManager()
  return userId && manager?.getUserId() === userId ? manager : null
}
