/** Finds the images of moments, threads and entries. */

import { parseAttachmentMetadata } from '#services/attachments/metadata.ts'
import type { AttachmentFileRecord } from '#services/sync/worker-messages.ts'
import type { AttachmentImageItem, DatedAttachmentImageItem } from '#shared/attachments.ts'
import type { DayKey } from '#shared/day-key.ts'
import { getEntryAttachmentReferences } from '#shared/entry-images.ts'
import { getDatabase } from '../db/connection.ts'

/** Returns the images of a moment, in the order in which its entry shows them. */
export function getActiveImageAttachmentsForMoment(momentId: string): AttachmentImageItem[] {
  const rows = getDatabase()
    .prepare<[string], { id: string; metadata: string; content: string | null }>(`
      select image.id, image.metadata, entries.content from moment_attachments as link
      join moments on moments.id = link.moment_id and moments.deleted_at is null
      join entries on entries.id = moments.entry_id and entries.deleted_at is null
      join entry_attachments as image
        on image.id = link.attachment_id and image.entry_id = entries.id and image.deleted_at is null
      where link.moment_id = ? and link.deleted_at is null and image.attachment_type = 'image'
      order by image.id`)
    .all(momentId)
  const entryContent = rows[0]?.content // all rows contain the same text, because a moment belongs to one entry
  const idsInTextOrder = getEntryAttachmentReferences(entryContent).map(({ id }) => id)
  const positionInText = (id: string) =>
    idsInTextOrder.includes(id) ? idsInTextOrder.indexOf(id) : idsInTextOrder.length
  rows.sort((a, b) => positionInText(a.id) - positionInText(b.id))
  return rows.flatMap(({ id, metadata }) => toImageItem(id, metadata) ?? [])
}

/** Returns the images of a thread, the latest day first. */
export function getActiveImageAttachmentsForThread(threadId: string): DatedAttachmentImageItem[] {
  return getDatabase()
    .prepare<[string], { id: string; metadata: string; date: DayKey }>(`
      select image.id, image.metadata, entries.entry_date as date from thread_attachments as link
      join threads on threads.id = link.thread_id and threads.deleted_at is null
      join entry_attachments as image on image.id = link.attachment_id and image.deleted_at is null
      join entries on entries.id = image.entry_id and entries.deleted_at is null
      where link.thread_id = ? and link.deleted_at is null and image.attachment_type = 'image'
      order by date desc, image.id`)
    .all(threadId)
    .flatMap(({ id, metadata, date }) => {
      const item = toImageItem(id, metadata)
      return item ? [{ ...item, date }] : []
    })
}

/** Returns null if the image's metadata can't be read. The image is then left out, and all others are still shown. */
function toImageItem(id: string, storedMetadata: string): AttachmentImageItem | null {
  const metadata = parseAttachmentMetadata(storedMetadata)
  if (!metadata) return null
  const { originalName: name, mimeType, width, height } = metadata
  return { id, name, mimeType, width, height }
}

/**
 * Returns the id, the storage key and the metadata of all images that aren't deleted, the newest day first. Sync uses
 * this list to download the files that are missing on this device.
 */
export function getAllActiveAttachmentFileRecords(): AttachmentFileRecord[] {
  return getDatabase()
    .prepare<[], AttachmentFileRecord>(`
      with days as materialized (select id, entry_date from entries where deleted_at is null)
      select entry_attachments.id, storage_key, metadata from entry_attachments left join days on days.id = entry_id
      where entry_attachments.deleted_at is null order by entry_date desc`)
    .all()
}

const UNDO_PERIOD_MS = 24 * 60 * 60 * 1000

/**
 * Returns the ids of images whose files must be kept: all images that aren't deleted, and those that an undo can still
 * restore.
 */
export function getKeptAttachmentIds(): string[] {
  const deletedAfter = new Date(Date.now() - UNDO_PERIOD_MS).toISOString()
  return getDatabase()
    .prepare<[string], string>('select id from entry_attachments where deleted_at is null or deleted_at > ?')
    .pluck()
    .all(deletedAfter)
}

/**
 * Returns which of these images still occur in the text of an entry. This includes deleted images: another device may
 * have deleted an image before it received the entry's latest text. That device will restore the image after reading
 * the text, so the file is still needed.
 */
export function getShownAttachmentIds(ids: string[]): string[] {
  return getDatabase()
    .prepare<[string], string>(`
      select image.id from entry_attachments as image join entries on entries.id = entry_id and entries.deleted_at is null
      where image.id in (select value from json_each(?)) and instr(content, image.id) > 0`)
    .pluck()
    .all(JSON.stringify(ids))
}
