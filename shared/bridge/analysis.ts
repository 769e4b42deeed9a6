/*
 * Lets a window read how far the analysis of entries has come and start it again. The notice
 * carries no data, so a listener has to request the statuses again to see what changed.
 */
import type { AnalysisActivityStatus, EntryAnalysisStatusRow, EntrySchedulingStatus } from '../analysis.ts'
import type { DayKey } from '../day-key.ts'

export interface EntryAnalysisRequests {
  'db:entryAnalysis:getByEntryIds': (entryIds: string[]) => EntryAnalysisStatusRow[]
}

export interface AnalysisRequests {
  'analysis:retryPending': () => void
  'analysis:getActivityStatus': () => AnalysisActivityStatus
  'analysis:getEntrySchedulingStatuses': (days: DayKey[]) => Record<DayKey, EntrySchedulingStatus>
  'analysis:retryEntry': (entryId: string) => { success: boolean; queued: boolean; error?: string }
  'analysis:getOutdatedCount': () => { count: number }
  'analysis:resetOutdated': () => AnalysisReset
  /** Development only. */
  'analysis:getAnalyzedEntryCount': () => { count: number }
  /** Development only. */
  'analysis:resetAllToDrafts': () => AnalysisReset
}

export interface AnalysisReset {
  success: boolean
  /**
   * Required even if `success` is false, so a failed reset of outdated or all entries must still
   * report a number.
   */
  resetCount: number
  error?: string
}

export interface AnalysisNotices {
  'analysis:scheduling-changed': () => void
}
