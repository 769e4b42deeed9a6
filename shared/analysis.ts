import type { EntryAnalysisRow } from '#db/records/journal.ts'

/** Why analysis rests although there may be work. */
export type AnalysisPauseReason =
  'locked' | 'reauthentication' | 'offline' | 'supabase_unavailable' | 'service_unavailable' | 'rate_limited'

export interface AnalysisActivityStatus {
  activeJobCount: number
  isAnalyzing: boolean
  pauseReason: AnalysisPauseReason | null
}

/** Where one day stands on its way through analysis. */
export type EntrySchedulingStatus =
  | { kind: 'no_entry' }
  | { kind: 'unfinished'; entryId: string }
  /** `position` counts from the first entry that is not done. */
  | { kind: 'queued'; position: number }
  | { kind: 'running' }
  | { kind: 'done' }
  | { kind: 'failed' }
  | { kind: 'unavailable'; reason: AnalysisPauseReason }

export type EntryAnalysisStatusRow = Pick<EntryAnalysisRow, 'entry_id' | 'status'>
