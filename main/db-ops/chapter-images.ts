/*
 * Looks up image candidates for a set of moments in one query, then reads each image's stored
 * metadata to fill in the file details. Rows go straight from SQL into the mapping, and no state
 * is kept.
 */
import { parseAttachmentMetadata } from '#services/attachments/metadata.ts'
import type { DayKey, MonthKey } from '#shared/day-key.ts'
import type { ChapterImageCandidate } from '#shared/synthesis.ts'
import { getDatabase } from '../db/connection.ts'

/**
 * Returns the images of these moments that can be shown in the month's chapter. An image that belongs to two of the
 * moments is returned twice.
 */
export function getChapterImagesForMoments(momentIds: string[], month: MonthKey): ChapterImageCandidate[] {
  // The ids travel as one JSON array, so an empty list becomes `[]` and gives no rows. A moment
  // dated outside `month` is dropped even if its id is passed.
  return getDatabase()
    .prepare<object, { id: string; metadata: string; momentId: string; name: string | null; date: DayKey }>(`
      select image.id, image.metadata, moments.id as momentId, moments.name, date from moments
      join entries on entries.id = moments.entry_id and entries.deleted_at is null
      join moment_attachments as link on link.moment_id = moments.id and link.deleted_at is null
      join entry_attachments as image
        on image.id = link.attachment_id and image.entry_id = entries.id and image.deleted_at is null
      where moments.id in (select value from json_each(@momentIds)) and moments.deleted_at is null
        and substr(date, 1, 7) = @month and attachment_type = 'image'
      order by date, moments.id, image.id`)
    .all({ momentIds: JSON.stringify(momentIds), month })
    .flatMap(({ id, metadata, momentId, name, date }) => {
      // Metadata that gives no result drops only this image; the others are still returned.
      const image = parseAttachmentMetadata(metadata)
      if (!image) return []
      const { originalName, mimeType, width, height } = image
      const momentTitle = name?.trim() || 'Untitled moment'
      return [{ id, momentId, momentTitle, date, name: originalName, mimeType, width, height }]
    })
}
