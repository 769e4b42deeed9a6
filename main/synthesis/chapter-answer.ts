/**
 * The format of the model's answer when it writes a chapter. `finalize-chapter.ts` then shortens long texts, and
 * removes what the month's moments don't support.
 */

import { z } from 'zod'
import { CHAPTER_DATE_PATTERN, CITATION_KEY_PATTERN } from '#shared/chapter-document.ts'

export const MAX_SCENES = 5

const sourceKey = z.string().regex(CITATION_KEY_PATTERN)

const figure = z.strictObject({
  kind: z.enum(['entry_count', 'reported']),
  value: z.string(),
  label: z.string(),
  sourceKey,
  evidence: z.string().nullable(),
})

const timelineItem = z.strictObject({
  date: z.string().regex(CHAPTER_DATE_PATTERN),
  title: z.string(),
  text: z.string(),
  sourceKey,
})

const scene = z.strictObject({
  sourceKeys: z.array(sourceKey).max(256),
  imageKeys: z.array(z.string().regex(/^I\d+$/)).max(12),
  type: z.literal('narrative'),
  title: z.string(),
  paragraphs: z.array(z.string()).min(1).max(5),
  pullQuote: z.string().nullable(),
  figures: z.strictObject({ items: z.array(figure).min(1).max(3) }).nullable(),
  timeline: z.strictObject({ items: z.array(timelineItem).min(3).max(7) }).nullable(),
})

export const createChapterDocumentGenerationSchema = (minimumSceneCount: number) =>
  z.strictObject({
    version: z.literal(1),
    title: z.string(),
    summary: z.string(),
    scenes: z.array(scene).min(minimumSceneCount).max(MAX_SCENES),
  })

export type ChapterGenerationOutput = z.infer<ReturnType<typeof createChapterDocumentGenerationSchema>>
export type ChapterGenerationScene = ChapterGenerationOutput['scenes'][number]
