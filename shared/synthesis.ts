import type { ChapterDocument } from './chapter-document.ts'
import type { ChapterGallery } from './chapter-gallery.ts'
import type { ReflectionCitation } from './citations.ts'
import type { DayKey, MonthKey } from './day-key.ts'

/** What a chapter covers. */
export interface SynthesisPeriod {
  kind: 'month'
  key: MonthKey
}

/** Names a period in one text, for comparing and looking up. */
export function synthesisPeriodJobKey({ kind, key }: SynthesisPeriod): string {
  return `${kind}:${key}`
}

/** What a chapter was written from, as it was then. */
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

/** The chapter of one month. */
export type SynthesisState =
  | { kind: 'unavailable'; reason: SynthesisUnavailableReason }
  | { kind: 'missing' }
  | { kind: 'stale'; synthesis: Synthesis }
  | { kind: 'ready'; synthesis: Synthesis }

/** What the writing of chapters is doing. */
export type SynthesisQueueState =
  | { kind: 'idle' }
  | { kind: 'running'; period: SynthesisPeriod }
  | {
      kind: 'failed'
      reason: 'generation_failed' | 'offline'
      /** The newest month that could not be told, unless none could be. */
      period: SynthesisPeriod | null
      /** The further ones. */
      others?: SynthesisPeriod[]
    }

/** An image that can be chosen for a section, by the moment that it belongs to. */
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
  /** The version of the chapter that the images were listed for. */
  updatedAt: string
  images: ChapterImageCandidate[]
}

export interface SaveChapterGalleryInput {
  period: SynthesisPeriod
  /** A scene, or a gallery that the user saved earlier. */
  targetId: string
  /** The version of the chapter that the edit was made against. */
  expectedUpdatedAt: string
  /** Null gives the choice back. */
  gallery: ChapterGallery | null
}
