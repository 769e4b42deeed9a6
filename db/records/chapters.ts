import type { SyncColumns } from './sync-columns.ts'

/** `syntheses`: one chapter; at most one live row a period. */
export interface SynthesisRow extends SyncColumns {
  /** Derived from the user and the period, so it is the same on every device. */
  id: string
  /** "month"; older rows may hold kinds that are no longer written. */
  period_kind: string
  /** "YYYY-MM" for a month. */
  period_key: string
  content: string
  /** JSON snapshot of what the chapter was written from. */
  source_data: string | null
  /** JSON list of references. */
  citations: string | null
  coverage_start: string | null
  coverage_end: string | null
  /** What it was written from has changed since. */
  is_stale: boolean
  prompt_version: number
  model: string
  generated_at: string
}

/** `monthly_syntheses`: chapters of an earlier format, which arrive through sync and are carried over once. */
export interface MonthlySynthesisRow extends SyncColumns {
  id: string
  month_key: string
  content: string
  citations: string | null
  is_stale: boolean
  prompt_version: number
  model: string
  generated_at: string
}
