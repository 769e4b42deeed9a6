import { type ImportImageAttachmentInput, MAX_ATTACHMENT_SOURCE_BYTES } from '#shared/attachments.ts'
import { importImageAttachment } from '../attachments/import.ts'
import { readImageAttachment } from '../attachments/reader.ts'
import { getActiveImageAttachmentsForMoment, getActiveImageAttachmentsForThread } from '../db-ops/galleries.ts'
import { handle, handleAlways } from '../ipc/requests.ts'

export function registerAttachmentHandlers(): void {
  // Also called while the journal is locked, since the photo that the import then refuses has to be wiped too.
  handleAlways('attachments:importImage', async (image) => {
    try {
      return await importImageAttachment(requireImageInput(image))
    } finally {
      // From here on there is only the encrypted photo.
      if (image?.bytes instanceof Uint8Array) image.bytes.fill(0)
    }
  })
  handle('attachments:readImage', (id) => readImageAttachment(requireText(id, 'Attachment id is invalid')))
  handle('attachments:getForThread', (id) => getActiveImageAttachmentsForThread(requireId(id, 'Thread id is invalid')))
  handle('attachments:getForMoment', (id) => getActiveImageAttachmentsForMoment(requireId(id, 'Moment id is invalid')))
}

function requireImageInput(image: unknown): ImportImageAttachmentInput {
  if (typeof image !== 'object' || image === null) throw new Error('Image input is required')
  const { entryId, blockId, originalName, declaredMimeType, bytes } = image as Record<string, unknown>
  const texts = [entryId, blockId, originalName, declaredMimeType]
  const isSound =
    texts.every((text) => typeof text === 'string') &&
    bytes instanceof Uint8Array &&
    bytes.length <= MAX_ATTACHMENT_SOURCE_BYTES
  if (!isSound) throw new Error('Image input is invalid')
  return image as ImportImageAttachmentInput
}

function requireText(value: unknown, refusal: string): string {
  if (typeof value !== 'string') throw new Error(refusal)
  return value
}

function requireId(value: unknown, refusal: string): string {
  if (!requireText(value, refusal).trim()) throw new Error(refusal)
  return value as string
}
