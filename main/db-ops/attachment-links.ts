/**
 * Deletes the links from images to moments and threads. The analysis creates these links. A thread is a recurring
 * subject such as a person or a hobby.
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

/** Deletes the links from an entry's images to moments and threads, even for images that are already deleted. */
export function softDeleteAttachmentLinksByEntryId(entryId: string, now: string): number {
  const attachmentIds = getDatabase()
    .prepare<[string], string>('select id from entry_attachments where entry_id = ?')
    .pluck()
    .all(entryId)
  return softDeleteAttachmentLinksByAttachmentIds(attachmentIds, now)
}
