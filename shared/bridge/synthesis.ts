/*
 * Types the requests for the state of a synthesis and for a chapter's images. The queue notice
 * carries no data, so listeners have to request the queue state themselves.
 */
import type {
  ChapterGalleryOptions,
  SaveChapterGalleryInput,
  SynthesisPeriod,
  SynthesisQueueState,
  SynthesisState,
} from '../synthesis.ts'

export interface SynthesisRequests {
  'synthesis:getState': (period: SynthesisPeriod) => SynthesisState
  'synthesis:getQueueState': () => SynthesisQueueState
  'synthesis:getGalleryOptions': (target: { period: SynthesisPeriod; targetId: string }) => ChapterGalleryOptions
  'synthesis:saveGallery': (edit: SaveChapterGalleryInput) => void
}

export interface SynthesisNotices {
  'synthesis:queue-state-changed': () => void
}
