/** Which images of an entry illustrate its moments and threads. The analysis finds them; here they go with either end. */

import { getDatabase } from '../db/connection.ts'
import { tombstoneRowsBy } from './records.ts'

export function softDeleteMomentAttachmentLinksByMomentIds(momentIds: string[], now: string): number {
  return tombstoneRowsBy('moment_attachments', 'moment_id', momentIds, now)
}

export function softDeleteThreadAttachmentLinksByThreadIds(threadIds: string[], now: string): number {
  return tombstoneRowsBy('thread_attachments', 'thread_id', threadIds, now)
}

export function softDeleteAttachmentLinksByAttachmentIds(attachmentIds: string[], now: string): number {
  return (
    tombstoneRowsBy('moment_attachments', 'attachment_id', attachmentIds, now) +
    tombstoneRowsBy('thread_attachments', 'attachment_id', attachmentIds, now)
  )
}

/** Links of images that are already deleted go too. */
export function softDeleteAttachmentLinksByEntryId(entryId: string, now: string): number {
  const attachments = getDatabase()
    .prepare<[string], string>('select id from entry_attachments where entry_id = ?')
    .pluck()
  return softDeleteAttachmentLinksByAttachmentIds(attachments.all(entryId), now)
}
