/**
 * Keeps the images of an entry in line with its text. An image belongs to the entry as long as an image block shows it.
 * It is deleted with its block, and restored when the block comes back, for example after an undo.
 */

import type { EntryAttachmentRow } from '#db/records/journal.ts'
import { parseAttachmentUrl } from '#shared/attachments.ts'
import { collectAttachmentIds, collectImageAddresses, IMAGE_REFUSALS, parseEntryContent } from '#shared/entry-images.ts'
import { getDatabase } from '../db/connection.ts'
import { softDeleteAttachmentLinksByAttachmentIds, softDeleteAttachmentLinksByEntryId } from './attachment-links.ts'
import { tombstone, tombstoneRowsBy, updateRow } from './records.ts'

/**
 * Returns the ids of the images in a text. Throws if the text contains an image that wasn't imported into this entry.
 * Call this before anything is written.
 *
 * Images that the stored text already contains aren't checked again: they may come from another device, and their rows
 * may not have been pulled yet.
 */
export function validateEntryAttachmentReferences(
  entryId: string,
  content: string | null,
  storedContent: string | null,
): Set<string> {
  const blocks = parseEntryContent(content)
  const storedImageUrls = collectImageAddresses(parseEntryContent(storedContent))
  const findAttachment = getDatabase().prepare<[string], Pick<EntryAttachmentRow, 'entry_id' | 'attachment_type'>>(
    'select entry_id, attachment_type from entry_attachments where id = ?',
  )
  for (const url of collectImageAddresses(blocks)) {
    if (storedImageUrls.has(url)) continue
    const id = parseAttachmentUrl(url)
    if (!id) throw new Error(IMAGE_REFUSALS.foreign)
    const attachment = findAttachment.get(id)
    if (!attachment) throw new Error(IMAGE_REFUSALS.unavailable)
    if (attachment.entry_id !== entryId || attachment.attachment_type !== 'image') {
      throw new Error(IMAGE_REFUSALS.copied)
    }
  }
  return collectAttachmentIds(blocks)
}

/**
 * Deletes the images that an entry no longer shows, and restores those that it shows again. Restored images don't get
 * back their links to moments and threads.
 */
export function reconcileEntryAttachmentsInTransaction(
  entryId: string,
  shownIds: ReadonlySet<string>,
  now: string,
): void {
  const attachments = getDatabase()
    .prepare<[string], Pick<EntryAttachmentRow, 'id' | 'deleted_at'>>(
      'select id, deleted_at from entry_attachments where entry_id = ?',
    )
    .all(entryId)
  const imagesToRestore = attachments.filter(({ id, deleted_at }) => deleted_at !== null && shownIds.has(id))
  const imagesToDelete = attachments.filter(({ id, deleted_at }) => deleted_at === null && !shownIds.has(id))

  for (const { id } of imagesToRestore) updateRow('entry_attachments', id, { deleted_at: null }, now)
  const removedIds = imagesToDelete.map(({ id }) => id)
  softDeleteAttachmentLinksByAttachmentIds(removedIds, now)
  tombstone('entry_attachments', removedIds, now)
}

/**
 * Deletes the images of an entry. Call this inside the transaction that deletes the entry. The encrypted files are
 * deleted later, by sync.
 */
export function softDeleteAttachmentsByEntryId(entryId: string, now: string): number {
  softDeleteAttachmentLinksByEntryId(entryId, now)
  return tombstoneRowsBy('entry_attachments', 'entry_id', [entryId], now)
}
