import { isDev } from '#config/environment.ts'
import type { AnalysisReset } from '#shared/bridge/analysis.ts'
import { getErrorMessage } from '#shared/error-message.ts'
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
import { handleEvenWhenLocked, handleWhenUnlocked } from '../ipc/requests.ts'

const UNLOCK_TO_RETRY = 'Unlock the journal to retry analysis.'
const DEVELOPMENT_ONLY = 'Analysis testing controls are available only in development.'

export function registerAnalysisHandlers(): void {
  handleWhenUnlocked('analysis:retryPending', { errorWhenLocked: UNLOCK_TO_RETRY }, () => {
    const manager = getAnalysisManagerIfUnlocked()
    if (!manager) throw new Error(UNLOCK_TO_RETRY)
    manager.retryPending()
  })

  // The next two requests also work while the journal is locked. They return only the state of the analysis, no text.
  handleEvenWhenLocked('analysis:getActivityStatus', () => {
    const manager = getAnalysisManagerIfUnlocked()
    const activeJobCount = manager ? getActiveAnalysisJobCount() + manager.getAuxiliaryJobCount() : 0
    const pauseReason = getAnalysisManager()?.getPauseReason() ?? null
    return { activeJobCount, isAnalyzing: activeJobCount > 0, pauseReason }
  })

  handleEvenWhenLocked('analysis:getEntrySchedulingStatuses', (days) =>
    Array.isArray(days) ? (getAnalysisManager()?.getEntrySchedulingStatuses(days) ?? {}) : {},
  )

  const createFailedRetry = (error: string) => ({ success: false, queued: false, error })
  const retryWhenLocked = createFailedRetry('The journal must be unlocked before retrying analysis.')
  handleWhenUnlocked('analysis:retryEntry', { resultWhenLocked: retryWhenLocked }, (entryId) => {
    if (typeof entryId !== 'string' || !entryId.trim())
      return createFailedRetry('An entry is required to retry analysis.')
    const manager = getAnalysisManagerIfUnlocked()
    if (!manager) return retryWhenLocked
    try {
      return manager.retryEntry(entryId.trim())
    } catch (error) {
      return createFailedRetry(getErrorMessage(error, 'Could not retry analysis.'))
    }
  })

  handleWhenUnlocked('analysis:getOutdatedCount', () => ({ count: getOutdatedAnalysisRows().length }))
  const rebuildWhenLocked = createFailedReset('The journal must be unlocked before rebuilding analyses.')
  handleWhenUnlocked('analysis:resetOutdated', { resultWhenLocked: rebuildWhenLocked }, () => {
    const errors = {
      busy: 'Wait for the current analysis queue to finish before rebuilding older analyses.',
      failed: 'Could not rebuild older analyses.',
    }
    return resetUnlessBusy(errors, async () => {
      const result = await resetOutdatedAnalyses()
      if (result.entryIds.length > 0) getAnalysisManager()?.scheduleFinishedEntries(result.entryIds)
      return result
    })
  })

  handleWhenUnlocked('analysis:getAnalyzedEntryCount', () => {
    if (!isDev) throw new Error(DEVELOPMENT_ONLY)
    return { count: getAnalysisResetEntries().length }
  })
  const resetWhenLocked = createFailedReset('The journal must be unlocked before resetting analyzed entries.')
  handleWhenUnlocked('analysis:resetAllToDrafts', { resultWhenLocked: resetWhenLocked }, () => {
    if (!isDev) return createFailedReset(DEVELOPMENT_ONLY)
    const errors = {
      busy: 'Wait for the current analysis queue to finish before resetting analyzed entries.',
      failed: 'Could not reset analyzed entries.',
    }
    return resetUnlessBusy(errors, resetAllAnalysesToDrafts)
  })
}

/**
 * Resets analyses. Fails while entries are being analysed or wait for their analysis, because the reset would delete
 * data that the analysis is working on.
 */
async function resetUnlessBusy(
  errors: Record<'busy' | 'failed', string>,
  resetAnalyses: () => Promise<AnalysisResetResult>,
): Promise<AnalysisReset> {
  if (getAnalysisManager()?.hasScheduledAnalysisWork()) return createFailedReset(errors.busy)
  try {
    const { entryIds } = await resetAnalyses()
    return { success: true, resetCount: entryIds.length }
  } catch (error) {
    return createFailedReset(getErrorMessage(error, errors.failed))
  }
}

const createFailedReset = (error: string): AnalysisReset => ({ success: false, resetCount: 0, error })

/** Returns null if the journal is locked, or if the manager still belongs to the previous user of this device. */
function getAnalysisManagerIfUnlocked(): AnalysisManager | null {
  const userId = getActiveUserId()
  const manager = getAnalysisManager()
  return userId && manager?.getUserId() === userId ? manager : null
}
