import type { ChapterGallery } from './chapter-gallery.ts'
import type { DayKey } from './day-key.ts'

/** One monthly chapter, as it is stored and shown. */
export interface ChapterDocument {
  version: 1
  title: string
  summary: string
  scenes: ChapterNarrativeScene[]
  galleryEdits?: ChapterGalleryEdit[]
}

/** At most one of `timeline`, `pullQuote` and `figures` is set. Older chapters lack the optional fields. */
export interface ChapterNarrativeScene {
  /** Names the scene to the gallery editor. */
  id?: string
  sourceMomentIds?: string[]
  /** The images chosen when the chapter was written. */
  gallery?: ChapterGallery
  /** The user's own choice, which takes the place of `gallery`. */
  galleryEditId?: string
  type: 'narrative'
  title: string
  /** Markdown with citation links. */
  paragraphs: string[]
  pullQuote: string | null
  timeline: ChapterTimeline | null
  figures?: ChapterFigures | null
}

export interface ChapterTimeline {
  items: ChapterTimelineItem[]
}

export interface ChapterTimelineItem {
  date: DayKey
  title: string
  text: string
  /** The citation that the item comes from. */
  sourceKey: string
}

export interface ChapterFigures {
  items: ChapterFigure[]
}

/** "entry_count" counts the days that touch a thread; "reported" quotes a number from the journal. */
export interface ChapterFigure {
  kind: 'entry_count' | 'reported'
  value: string
  label: string
  sourceKey: string
  evidence: string | null
}

/** Images that the user chose; they outlive a rewritten chapter. */
export interface ChapterGalleryEdit {
  id: string
  /** The section that they were chosen for. */
  title: string
  sourceMomentIds: string[]
  gallery: ChapterGallery
}
