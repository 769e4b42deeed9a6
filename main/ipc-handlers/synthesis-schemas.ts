import { z } from 'zod'
import { chapterGallerySchema } from '#shared/chapter-gallery.ts'
import { MONTH_KEY_PATTERN } from '#shared/month-key.ts'

export const synthesisPeriodSchema = z.strictObject({
  kind: z.literal('month'),
  key: z.string().regex(MONTH_KEY_PATTERN),
})

export const galleryTargetSchema = z.strictObject({
  period: synthesisPeriodSchema,
  targetId: z.string().trim().min(1).max(128),
})

/** The `updated_at` of a chapter, always in UTC. This device writes UTC as "Z", and the backend as "+00:00". */
const storedTime = z.iso.datetime({ offset: true }).regex(/(Z|\+00:00)$/)

export const gallerySaveSchema = galleryTargetSchema.extend({
  expectedUpdatedAt: storedTime,
  gallery: chapterGallerySchema.nullable(),
})
