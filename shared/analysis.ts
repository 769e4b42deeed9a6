import type { EntryAnalysisRow } from '#db/records/journal.ts'

/** Why analysis is paused although days may be waiting for it. */
export type AnalysisPauseReason =
  'locked' | 'reauthentication' | 'offline' | 'supabase_unavailable' | 'service_unavailable' | 'rate_limited'

export interface AnalysisActivityStatus {
  activeJobCount: number
  isAnalyzing: boolean
  pauseReason: AnalysisPauseReason | null
}

/** How far the analysis of one day has come. */
export type EntrySchedulingStatus =
  | { kind: 'no_entry' }
  | { kind: 'unfinished'; entryId: string }
  /** `position` is the entry's place in the queue. 0 is the first entry whose analysis isn't done yet. */
  | { kind: 'queued'; position: number }
  | { kind: 'running' }
  | { kind: 'done' }
  | { kind: 'failed' }
  | { kind: 'unavailable'; reason: AnalysisPauseReason }

export type EntryAnalysisStatusRow = Pick<EntryAnalysisRow, 'entry_id' | 'status'>
