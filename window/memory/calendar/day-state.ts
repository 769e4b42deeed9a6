import type { EntrySchedulingStatus } from '#shared/analysis.ts'
import type { EntryMetadata } from '#shared/entries.ts'

export type DayState = 'empty' | 'draft' | 'analysing' | 'queued' | 'failed' | 'paused' | 'finished'

type AnalysisStatus = EntrySchedulingStatus['kind']

const stateByAnalysisStatus: Partial<Record<AnalysisStatus, DayState>> = {
  running: 'analysing',
  queued: 'queued',
  failed: 'failed',
  unavailable: 'paused',
}

export function getDayState(entry: EntryMetadata | undefined, analysis: AnalysisStatus | undefined): DayState {
  if (!entry) return 'empty'
  if (!entry.is_finished) return 'draft'
  return (analysis && stateByAnalysisStatus[analysis]) ?? 'finished'
}

const entryAnalysisLabels: Record<AnalysisStatus, string> = {
  no_entry: 'Analysis status unavailable',
  unfinished: 'Draft',
  queued: 'Analysing…',
  running: 'Analysing…',
  done: 'Analysed',
  failed: 'Analysis failed',
  unavailable: 'Analysis paused',
}

export function analysisLabel(analysis: AnalysisStatus | undefined, isLoading: boolean): string {
  if (analysis) return entryAnalysisLabels[analysis]
  return isLoading ? 'Checking analysis status…' : 'Analysis status unavailable'
}
