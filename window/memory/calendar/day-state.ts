import type { EntrySchedulingStatus } from '#shared/analysis.ts'
import type { EntryMetadata } from '#shared/entries.ts'

export type DayState = 'empty' | 'draft' | 'analysing' | 'queued' | 'failed' | 'paused' | 'finished'

type SchedulingKind = EntrySchedulingStatus['kind']

const statesInAnalysis: Partial<Record<SchedulingKind, DayState>> = {
  running: 'analysing',
  queued: 'queued',
  failed: 'failed',
  unavailable: 'paused',
}

export function dayStateOf(entry: EntryMetadata | undefined, kind: SchedulingKind | undefined): DayState {
  if (!entry) return 'empty'
  if (!entry.is_finished) return 'draft'
  return (kind && statesInAnalysis[kind]) ?? 'finished'
}

const entryAnalysisLabels: Record<SchedulingKind, string> = {
  no_entry: 'Analysis status unavailable',
  unfinished: 'Draft',
  queued: 'Analysing…',
  running: 'Analysing…',
  done: 'Analysed',
  failed: 'Analysis failed',
  unavailable: 'Analysis paused',
}

export function analysisLabel(kind: SchedulingKind | undefined, isLoading: boolean): string {
  if (kind) return entryAnalysisLabels[kind]
  return isLoading ? 'Checking analysis status…' : 'Analysis status unavailable'
}
