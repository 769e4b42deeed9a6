import { isDev } from '#config/environment.ts'
import type { AnalysisReset } from '#shared/bridge/analysis.ts'
import { type AnalysisManager, getAnalysisManager } from '../analysis/analysis-manager.ts'
import { getActiveUserId, NO_OPEN_JOURNAL } from '../db/connection.ts'
import {
  type AnalysisResetResult,
  getActiveAnalysisJobCount,
  getAnalysisResetEntries,
  getOutdatedAnalysisRows,
  resetAllAnalysesToDrafts,
  resetOutdatedAnalyses,
} from '../db-ops/entry-analysis.ts'
import { handle, handleWithJournal, requireActiveUser } from '../ipc/requests.ts'

const DEVELOPMENT_ONLY = 'Analysis testing controls are available only in development.'

export function registerAnalysisHandlers(): void {
  handle('analysis:retryPending', () => {
    const manager = managerOfActiveUser()
    if (!manager) throw new Error('Unlock the journal to retry analysis.')
    manager.retryPending()
  })

  handle('analysis:getActivityStatus', () => {
    const manager = managerOfActiveUser()
    const activeJobCount = manager ? getActiveAnalysisJobCount() + manager.getAuxiliaryJobCount() : 0
    const pauseReason = getAnalysisManager()?.getPauseReason() ?? null
    return { activeJobCount, isAnalyzing: activeJobCount > 0, pauseReason }
  })

  handle('analysis:getEntrySchedulingStatuses', (days) =>
    Array.isArray(days) ? (getAnalysisManager()?.getEntrySchedulingStatuses(days) ?? {}) : {},
  )

  handle('analysis:retryEntry', (entryId) => {
    const refuse = (error: string) => ({ success: false, queued: false, error })
    if (typeof entryId !== 'string' || !entryId.trim()) return refuse('An entry is required to retry analysis.')
    const manager = managerOfActiveUser()
    if (!manager) return refuse('The journal must be unlocked before retrying analysis.')
    try {
      return manager.retryEntry(entryId.trim())
    } catch (error) {
      return refuse(messageOf(error) || 'Could not retry analysis.')
    }
  })

  handleWithJournal('analysis:getOutdatedCount', () => ({ count: getOutdatedAnalysisRows().length }))
  handle('analysis:resetOutdated', () => {
    const refusals = {
      locked: 'The journal must be unlocked before rebuilding analyses.',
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
    requireActiveUser(NO_OPEN_JOURNAL)
    return { count: getAnalysisResetEntries().length }
  })
  handle('analysis:resetAllToDrafts', () => {
    if (!isDev) return { success: false, resetCount: 0, error: DEVELOPMENT_ONLY }
    const refusals = {
      locked: 'The journal must be unlocked before resetting analyzed entries.',
      busy: 'Wait for the current analysis queue to finish before resetting analyzed entries.',
      failed: 'Could not reset analyzed entries.',
    }
    return reset(refusals, resetAllAnalysesToDrafts)
  })
}

/** While analysis has work, a reset would take that away from under it. */
async function reset(
  refusals: Record<'locked' | 'busy' | 'failed', string>,
  run: () => Promise<AnalysisResetResult>,
): Promise<AnalysisReset> {
  const refuse = (error: string) => ({ success: false, resetCount: 0, error })
  if (!getActiveUserId()) return refuse(refusals.locked)
  if (getAnalysisManager()?.hasScheduledAnalysisWork()) return refuse(refusals.busy)
  try {
    return { success: true, resetCount: (await run()).entryIds.length }
  } catch (error) {
    return refuse(messageOf(error) || refusals.failed)
  }
}

/** The manager may still belong to who used this device before. */
function managerOfActiveUser(): AnalysisManager | null {
  const userId = getActiveUserId()
  const manager = getAnalysisManager()
  return userId && manager?.getUserId() === userId ? manager : null
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : '')
