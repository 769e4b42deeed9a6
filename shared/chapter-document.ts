/** The text of a monthly chapter. The schemas define its types, and check stored chapters when they are read. */

import { z } from 'zod'
import { chapterGallerySchema, recordId } from './chapter-gallery.ts'
import { parseDayKey } from './day-key.ts'
import { isMonthKey } from './month-key.ts'
import type { SynthesisPeriod } from './synthesis.ts'

const limitedText = (maxLength: number) => z.string().trim().min(1).max(maxLength)
const title = limitedText(120)
/** The key of a source that the chapter cites, such as "S3". */
export const CITATION_KEY_PATTERN = /^S\d+$/
export const CHAPTER_DATE_PATTERN = /^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/
const sourceKey = z.string().regex(CITATION_KEY_PATTERN)
const sourceMomentIds = z.array(recordId).max(256)

const chapterTimelineItemSchema = z.strictObject({
  date: z.string().regex(CHAPTER_DATE_PATTERN),
  title,
  text: limitedText(500),
  /** The citation key of the moment that the item describes. */
  sourceKey,
})

const chapterTimelineSchema = z.strictObject({
  items: z
    .array(chapterTimelineItemSchema)
    .min(3)
    .max(7)
    .superRefine((items, context) => {
      for (const [index, { date }] of items.entries()) {
        const previousDate = items[index - 1]?.date
        if (previousDate === undefined || date >= previousDate) continue
        const message = 'Timeline items must be chronological'
        context.addIssue({ code: 'custom', message, path: [index, 'date'] })
      }
    }),
})

/**
 * A number with a label. "entry_count" is the number of days that mention a thread, "reported" is a number from the
 * journal's text.
 */
export const chapterFigureSchema = z
  .strictObject({
    kind: z.enum(['entry_count', 'reported']),
    value: limitedText(80),
    label: limitedText(160),
    sourceKey,
    /** The sentence of the journal that contains the number. Null if the program has counted the entries itself. */
    evidence: limitedText(500).nullable(),
  })
  .refine(isValidFigure, {
    message: 'Figures need a positive entry count or a reported numeric value with evidence',
    path: ['value'],
  })

function isValidFigure({ kind, value, evidence }: { kind: string; value: string; evidence: string | null }): boolean {
  if (kind === 'entry_count') return /^[1-9]\d*$/.test(value) && evidence === null
  return /\d/.test(value) && evidence !== null
}

const chapterFiguresSchema = z.strictObject({ items: z.array(chapterFigureSchema).min(1).max(3) })

/** A section of a chapter. Chapters from older versions of the program don't have the optional fields. */
const chapterNarrativeSceneSchema = z
  .strictObject({
    /** Identifies the scene when the user edits its images. */
    id: recordId.optional(),
    sourceMomentIds: sourceMomentIds.optional(),
    /** The images that were chosen automatically when the chapter was written. */
    gallery: chapterGallerySchema.optional(),
    /** The id of the user's own choice of images in `galleryEdits`. It replaces `gallery`. */
    galleryEditId: recordId.optional(),
    type: z.literal('narrative'),
    title,
    /** Markdown with citation links. */
    paragraphs: z.array(limitedText(1200)).min(1).max(5),
    pullQuote: limitedText(320).nullable(),
    timeline: chapterTimelineSchema.nullable(),
    figures: chapterFiguresSchema.nullable().optional(),
  })
  .refine(({ pullQuote, timeline, figures }) => [pullQuote, timeline, figures].filter(Boolean).length <= 1, {
    message: 'A narrative scene can feature only one timeline, pull quote, or figures module',
  })

/** Images that the user chose for a section. They are kept when the chapter is written again. */
const chapterGalleryEditSchema = z.strictObject({
  id: recordId,
  /** The title of the section that the images were chosen for. */
  title,
  sourceMomentIds,
  gallery: chapterGallerySchema,
})

export const chapterDocumentV1Schema = z
  .strictObject({
    version: z.literal(1),
    title,
    summary: limitedText(900),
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

/**
 * Returns the chapter, or null if it is invalid. All dates in its timeline must be valid and belong to the given month.
 */
export function validateChapterDocumentForPeriod(value: unknown, { key }: SynthesisPeriod): ChapterDocument | null {
  const { data: document } = chapterDocumentV1Schema.safeParse(value)
  if (!document || !isMonthKey(key)) return null
  const days = document.scenes.flatMap(({ timeline }) => timeline?.items ?? []).map(({ date }) => date)
  return days.every((day) => day.startsWith(key) && parseDayKey(day)) ? document : null
}

/** Returns null if the stored text isn't a valid chapter of this month. */
export function parseStoredChapterDocument(stored: string, period: SynthesisPeriod): ChapterDocument | null {
  try {
    return validateChapterDocumentForPeriod(JSON.parse(stored), period)
  } catch {
    return null
  }
}
