/** One monthly chapter, as it is stored and shown. The schema is both its type and its check. */

import { z } from 'zod'
import { chapterGallerySchema, recordId } from './chapter-gallery.ts'
import { parseDayKey } from './day-key.ts'
import { isMonthKey } from './month-key.ts'
import type { SynthesisPeriod } from './synthesis.ts'

const text = (length: number) => z.string().trim().min(1).max(length)
const title = text(120)
/** A citation of the chapter. */
export const CHAPTER_SOURCE_KEY_PATTERN = /^S\d+$/
export const CHAPTER_DATE_PATTERN = /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/
const sourceKey = z.string().regex(CHAPTER_SOURCE_KEY_PATTERN)
const sourceMomentIds = z.array(recordId).max(256)

const chapterTimelineItemSchema = z.strictObject({
  date: z.string().regex(CHAPTER_DATE_PATTERN),
  title,
  text: text(500),
  /** The moment that the item comes from. */
  sourceKey,
})

const chapterTimelineSchema = z.strictObject({
  items: z
    .array(chapterTimelineItemSchema)
    .min(3)
    .max(7)
    .superRefine((items, context) => {
      for (const [index, { date }] of items.entries()) {
        if (date >= (items[index - 1]?.date ?? date)) continue
        const message = 'Timeline items must be chronological'
        context.addIssue({ code: 'custom', message, path: [index, 'date'] })
      }
    }),
})

/** "entry_count" counts the days that touch a thread; "reported" quotes a number from the journal. */
export const chapterFigureSchema = z
  .strictObject({
    kind: z.enum(['entry_count', 'reported']),
    value: text(80),
    label: text(160),
    sourceKey,
    /** The sentence that a reported number stands in. */
    evidence: text(500).nullable(),
  })
  .refine(
    ({ kind, value, evidence }) =>
      kind === 'entry_count' ? /^[1-9]\d*$/.test(value) && evidence === null : /\d/.test(value) && evidence !== null,
    { message: 'Figures need a positive entry count or a reported numeric value with evidence', path: ['value'] },
  )

const chapterFiguresSchema = z.strictObject({ items: z.array(chapterFigureSchema).min(1).max(3) })

/** Older chapters lack the optional fields. */
const chapterNarrativeSceneSchema = z
  .strictObject({
    /** Names the scene to the gallery editor. */
    id: recordId.optional(),
    sourceMomentIds: sourceMomentIds.optional(),
    /** The images chosen when the chapter was written. */
    gallery: chapterGallerySchema.optional(),
    /** The user's own choice, which takes the place of `gallery`. */
    galleryEditId: recordId.optional(),
    type: z.literal('narrative'),
    title,
    /** Markdown with citation links. */
    paragraphs: z.array(text(1200)).min(1).max(5),
    pullQuote: text(320).nullable(),
    timeline: chapterTimelineSchema.nullable(),
    figures: chapterFiguresSchema.nullable().optional(),
  })
  .refine(({ pullQuote, timeline, figures }) => [pullQuote, timeline, figures].filter(Boolean).length <= 1, {
    message: 'A narrative scene can feature only one timeline, pull quote, or figures module',
  })

/** Images that the user chose; they outlive a rewritten chapter. */
const chapterGalleryEditSchema = z.strictObject({
  id: recordId,
  /** The section that they were chosen for. */
  title,
  sourceMomentIds,
  gallery: chapterGallerySchema,
})

export const chapterDocumentV1Schema = z
  .strictObject({
    version: z.literal(1),
    title,
    summary: text(900),
    scenes: z.array(chapterNarrativeSceneSchema).min(1).max(5),
    galleryEdits: z.array(chapterGalleryEditSchema).max(100).optional(),
  })
  .refine(({ scenes }) => scenes.filter(({ timeline }) => timeline).length <= 1, {
    message: 'A chapter can contain at most one timeline module',
  })

export type ChapterDocument = z.infer<typeof chapterDocumentV1Schema>
export type ChapterNarrativeScene = z.infer<typeof chapterNarrativeSceneSchema>
export type ChapterTimeline = z.infer<typeof chapterTimelineSchema>
export type ChapterTimelineItem = z.infer<typeof chapterTimelineItemSchema>
export type ChapterFigures = z.infer<typeof chapterFiguresSchema>
export type ChapterFigure = z.infer<typeof chapterFigureSchema>
export type ChapterGalleryEdit = z.infer<typeof chapterGalleryEditSchema>

/** The chapter as far as it is one of this month: its timeline holds only days that the month has. */
export function validateChapterDocumentForPeriod(value: unknown, { key }: SynthesisPeriod): ChapterDocument | null {
  const { data: document } = chapterDocumentV1Schema.safeParse(value)
  if (!document || !isMonthKey(key)) return null
  const days = document.scenes.flatMap(({ timeline }) => timeline?.items ?? []).map(({ date }) => date)
  return days.every((day) => day.startsWith(key) && parseDayKey(day)) ? document : null
}

/** Null for whatever can't be read as a chapter of this month. */
export function parseStoredChapterDocument(stored: string, period: SynthesisPeriod): ChapterDocument | null {
  try {
    return validateChapterDocumentForPeriod(JSON.parse(stored), period)
  } catch {
    return null
  }
}
