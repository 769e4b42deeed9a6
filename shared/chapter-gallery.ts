import { z } from 'zod'

export const recordId = z.string().trim().min(1).max(128)

/** The images of a chapter's section. With the layout "auto", the page chooses between mosaic and carousel. */
export const chapterGallerySchema = z.strictObject({
  layout: z.enum(['auto', 'mosaic', 'carousel']),
  images: z.array(z.strictObject({ momentId: recordId, attachmentId: recordId })).max(12),
})

export type ChapterGallery = z.infer<typeof chapterGallerySchema>
export type ChapterImage = ChapterGallery['images'][number]
