/**
 * Deletes the links between images and the moments or threads that they illustrate. The analysis creates these links.
 */

import { getDatabase } from '../db/connection.ts'
import { tombstoneRowsBy } from './records.ts'

export function softDeleteMomentAttachmentLinksByMomentIds(momentIds: string[], now: string): number {
  return tombstoneRowsBy('moment_attachments', 'moment_id', momentIds, now)
}

export function softDeleteThreadAttachmentLinksByThreadIds(threadIds: string[], now: string): number {
  return tombstoneRowsBy('thread_attachments', 'thread_id', threadIds, now)
}

export function softDeleteAttachmentLinksByAttachmentIds(attachmentIds: string[], now: string): number {
  const momentLinks = tombstoneRowsBy('moment_attachments', 'attachment_id', attachmentIds, now)
  const threadLinks = tombstoneRowsBy('thread_attachments', 'attachment_id', attachmentIds, now)
  return momentLinks + threadLinks
}

/** Deletes the links of all images of an entry, even of images that are already deleted. */
export function softDeleteAttachmentLinksByEntryId(entryId: string, now: string): number {
  const attachmentIds = getDatabase()
    .prepare<[string], string>('select id from entry_attachments where entry_id = ?')
    .pluck()
    .all(entryId)
  return softDeleteAttachmentLinksByAttachmentIds(attachmentIds, now)
}
