import type { ChapterDocument } from './chapter-document.ts'
import type { ChapterGallery } from './chapter-gallery.ts'
import type { ReflectionCitation } from './citations.ts'
import type { DayKey, MonthKey } from './day-key.ts'

/** The period that a chapter covers. */
export interface SynthesisPeriod {
  kind: 'month'
  key: MonthKey
}

export function synthesisPeriodJobKey({ kind, key }: SynthesisPeriod): string {
  return `${kind}:${key}`
}

/** The moments and threads that a chapter was written from, as they were at that time. */
export interface SynthesisSourceData {
  version: 1
  period: SynthesisPeriod
  statistics: { totalMoments: number; activeDays: number; distinctRelatedThreads: number }
  moments: { id: string; name: string | null; summary: string | null; date: DayKey; updatedAt: string }[]
  threads: {
    id: string
    name: string | null
    summary: string | null
    updatedAt: string
    linkedMomentCount: number
  }[]
}

export interface Synthesis {
  id: string
  period: SynthesisPeriod
  document: ChapterDocument
  citations: ReflectionCitation[]
  sourceData: SynthesisSourceData | null
  coverageStart: DayKey
  coverageEnd: DayKey
  isStale: boolean
  promptVersion: number
  model: string
  generatedAt: string
  updatedAt: string
}

export type SynthesisUnavailableReason = 'current_or_future_month' | 'no_moments' | 'no_analyzed_entries'

/** The state of a month's chapter. */
export type SynthesisState =
  | { kind: 'unavailable'; reason: SynthesisUnavailableReason }
  | { kind: 'missing' }
  | { kind: 'stale'; synthesis: Synthesis }
  | { kind: 'ready'; synthesis: Synthesis }

/** What the queue that writes chapters is doing. */
export type SynthesisQueueState =
  | { kind: 'idle' }
  | { kind: 'running'; period: SynthesisPeriod }
  | {
      kind: 'failed'
      reason: 'generation_failed' | 'offline'
      /** The newest month whose chapter couldn't be written. Null if the queue failed before it had chosen a month. */
      period: SynthesisPeriod | null
      /** The other months whose chapters couldn't be written. */
      others?: SynthesisPeriod[]
    }

/** An image that the user can choose for a section, with the moment that it belongs to. */
export interface ChapterImageCandidate {
  id: string
  momentId: string
  momentTitle: string
  date: DayKey
  name: string
  mimeType: string
  width: number
  height: number
}

export interface ChapterGalleryOptions {
  /** The `updated_at` of the chapter for which the images were listed. */
  updatedAt: string
  images: ChapterImageCandidate[]
}

export interface SaveChapterGalleryInput {
  period: SynthesisPeriod
  /**
   * The id of the section (scene) of the chapter for which the user has chosen images. If the chapter no longer has
   * this section, this is the id of the gallery that the user saved for it earlier.
   */
  targetId: string
  /**
   * The `updated_at` that the chapter had when the user began to choose images. If the chapter has changed since then,
   * the gallery isn't saved.
   */
  expectedUpdatedAt: string
  /** Null deletes the user's choice, and shows the automatically chosen images again. */
  gallery: ChapterGallery | null
}
