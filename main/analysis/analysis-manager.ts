import type { AiWorkConfig } from '#config/environment.ts'
import type { AnalysisPauseReason, EntrySchedulingStatus } from '#shared/analysis.ts'
import { getActiveUserId } from '../db/connection.ts'
import { getEntrySchedulingInfo } from '../db-ops/entry-analysis.ts'
import { notifyAnalysisSchedulingChanged } from './analysis-notices.ts'

/**
 * Will find the moments and threads of finished entries, one entry after the other. Until then it takes no work and says
 * so for every day that waits for it; what was analysed before stays readable.
 */
export class AnalysisManager {
  #userId: string | null = null
  #running = false

  async initialize(userId: string, _accessToken: string): Promise<void> {
    this.#userId = userId
  }

  start(): void {
    this.#running = true
  }

  async stop(): Promise<void> {
    this.#running = false
  }

  updateAccessToken(_accessToken: string): void {}

  getUserId(): string | null {
    return this.#userId
  }

  getIsRunning(): boolean {
    return this.#running
  }

  getActiveJobCount(): number {
    return 0
  }

  getAuxiliaryJobCount(): number {
    return 0
  }

  hasScheduledAnalysisWork(): boolean {
    return false
  }

  /** Nothing was begun that could pause. */
  getPauseReason(): AnalysisPauseReason | null {
    return null
  }

  scheduleFinishedEntry(entryId: string): { scheduled: boolean; queued: boolean } {
    return this.scheduleFinishedEntries([entryId])
  }

  scheduleFinishedEntries(_entryIds: string[]): { scheduled: boolean; queued: boolean } {
    notifyAnalysisSchedulingChanged()
    return { scheduled: false, queued: false }
  }

  cancelEntry(_entryId: string): { cancelled: boolean; wasRunning: boolean } {
    notifyAnalysisSchedulingChanged()
    return { cancelled: false, wasRunning: false }
  }

  retryEntry(_entryId: string): { success: boolean; queued: boolean; error?: string } {
    const error = 'Analysis is unavailable right now. Please try again when services are available.'
    return { success: false, queued: false, error }
  }

  retryPending(): void {}

  getEntrySchedulingStatuses(dayKeys: unknown[]): Record<string, EntrySchedulingStatus> {
    const days = dayKeys.filter((day) => typeof day === 'string').map((day) => day.trim())
    return Object.fromEntries(days.filter(Boolean).map((day) => [day, schedulingStatus(day)]))
  }
}

function schedulingStatus(day: string): EntrySchedulingStatus {
  if (!getActiveUserId()) return { kind: 'no_entry' }
  const { entryId, isFinished, analysisStatus } = getEntrySchedulingInfo(day)
  if (!entryId) return { kind: 'no_entry' }
  if (analysisStatus === 'done') return { kind: 'done' }
  return isFinished ? { kind: 'unavailable', reason: 'service_unavailable' } : { kind: 'unfinished', entryId }
}

let manager: AnalysisManager | null = null

export function initAnalysisManager(_config: AiWorkConfig): AnalysisManager {
  void shutdownAnalysisManager()
  manager = new AnalysisManager()
  return manager
}

export const getAnalysisManager = () => manager

export async function shutdownAnalysisManager(): Promise<void> {
  const stopping = manager
  manager = null
  await stopping?.stop()
}
