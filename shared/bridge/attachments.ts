/*
 * Imports images and reads them back. The lists for a thread or moment hold only metadata, so the
 * bytes need a separate `attachments:readImage`, which can answer `missing`.
 */
import type {
  AttachmentImageItem,
  DatedAttachmentImageItem,
  ImageAttachmentReadResult,
  ImportedImageAttachment,
  ImportImageAttachmentInput,
} from '../attachments.ts'

export interface AttachmentRequests {
  'attachments:importImage': (image: ImportImageAttachmentInput) => ImportedImageAttachment
  'attachments:readImage': (id: string) => ImageAttachmentReadResult
  'attachments:getForThread': (threadId: string) => DatedAttachmentImageItem[]
  'attachments:getForMoment': (momentId: string) => AttachmentImageItem[]
}
