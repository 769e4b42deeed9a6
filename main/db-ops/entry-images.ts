/**
 * Which images an entry has. Its text is the only source of that: an image is there while an image block shows it, and
 * goes and comes back with the block.
 */

import type { EntryAttachmentRow } from '#db/records/journal.ts'
import { parseAttachmentUrl } from '#shared/attachments.ts'
import { collectAttachmentIds, collectImageAddresses, IMAGE_REFUSALS, parseEntryContent } from '#shared/entry-images.ts'
import { getDatabase } from '../db/connection.ts'
import { softDeleteAttachmentLinksByAttachmentIds, softDeleteAttachmentLinksByEntryId } from './derived-attachments.ts'
import { tombstone, tombstoneRowsBy, updateRow } from './records.ts'

/**
 * The ids of the images that a text shows, or a refusal: only images that were imported into the entry can be added to it.
 * Asked before anything is written. What the stored text shows already was taken once, here or on another device, and its
 * row may still be on the way.
 */
export function validateEntryAttachmentReferences(
  entryId: string,
  content: string | null,
  stored: string | null,
): Set<string> {
  const blocks = parseEntryContent(content)
  const known = collectImageAddresses(parseEntryContent(stored))
  const find = getDatabase().prepare<[string], Pick<EntryAttachmentRow, 'entry_id' | 'attachment_type'>>(
    'select entry_id, attachment_type from entry_attachments where id = ?',
  )
  for (const address of collectImageAddresses(blocks)) {
    if (known.has(address)) continue
    const id = parseAttachmentUrl(address)
    if (!id) throw new Error(IMAGE_REFUSALS.foreign)
    const attachment = find.get(id)
    if (!attachment) throw new Error(IMAGE_REFUSALS.unavailable)
    if (attachment.entry_id !== entryId || attachment.attachment_type !== 'image') {
      throw new Error(IMAGE_REFUSALS.copied)
    }
  }
  return collectAttachmentIds(blocks)
}

/** Makes the entry's images follow its new text. What the analysis tied to an image does not come back with it. */
export function reconcileEntryAttachmentsInTransaction(entryId: string, shown: ReadonlySet<string>, now: string): void {
  const attachments = getDatabase()
    .prepare<[string], Pick<EntryAttachmentRow, 'id' | 'deleted_at'>>(
      'select id, deleted_at from entry_attachments where entry_id = ?',
    )
    .all(entryId)
  const idsOf = (some: typeof attachments) => some.map(({ id }) => id)
  const returning = idsOf(attachments.filter(({ id, deleted_at }) => deleted_at !== null && shown.has(id)))
  const leaving = idsOf(attachments.filter(({ id, deleted_at }) => deleted_at === null && !shown.has(id)))

  for (const id of returning) updateRow('entry_attachments', id, { deleted_at: null }, now)
  softDeleteAttachmentLinksByAttachmentIds(leaving, now)
  tombstone('entry_attachments', leaving, now)
}

/** A step of deleting the entry. The encrypted files stay until sync clears away what no row names any more. */
export function softDeleteAttachmentsByEntryId(entryId: string, now: string): number {
  softDeleteAttachmentLinksByEntryId(entryId, now)
  return tombstoneRowsBy('entry_attachments', 'entry_id', [entryId], now)
}
