import type { SyncColumns } from './sync-columns.ts'

/**
 * Row of `syntheses`: a chapter, which is the story of a month, written by the AI. A month has at most one chapter that
 * isn't deleted.
 */
export interface SynthesisRow extends SyncColumns {
  /** Computed from the user and the period, so that all devices give a chapter the same id. */
  id: string
  /** Always "month" in new rows. Old rows may have other values. */
  period_kind: string
  /** "YYYY-MM" for a month. */
  period_key: string
  content: string
  /** JSON with the moments from which the chapter was written, as they were at that time. */
  source_data: string | null
  /** JSON list of the sources that the text refers to, such as moments. */
  citations: string | null
  coverage_start: string | null
  coverage_end: string | null
  /** Whether the moments of the chapter have changed since it was written. */
  is_stale: boolean
  prompt_version: number
  model: string
  generated_at: string
}

/**
 * Row of `monthly_syntheses`: a chapter in an earlier format. Such rows still arrive through sync. Each is converted
 * into a row of `syntheses` once.
 */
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
