import { type ImportImageAttachmentInput, MAX_ATTACHMENT_SOURCE_BYTES } from '#shared/attachments.ts'
import { importImageAttachment } from '../attachments/import.ts'
import { readImageAttachment } from '../attachments/reader.ts'
import { getActiveImageAttachmentsForMoment, getActiveImageAttachmentsForThread } from '../db-ops/image-attachments.ts'
import { handleEvenWhenLocked, handleWhenUnlocked } from '../ipc/requests.ts'

export function registerAttachmentHandlers(): void {
  // While the journal is locked, the import fails, but this handler still has to wipe the image from memory.
  handleEvenWhenLocked('attachments:importImage', async (image) => {
    try {
      return await importImageAttachment(requireImageInput(image))
    } finally {
      // Wipe the unencrypted image, which is no longer needed.
      if (image?.bytes instanceof Uint8Array) image.bytes.fill(0)
    }
  })
  handleWhenUnlocked('attachments:readImage', (id) => readImageAttachment(requireText(id, 'Attachment id is invalid')))
  handleWhenUnlocked('attachments:getForThread', (id) =>
    getActiveImageAttachmentsForThread(requireId(id, 'Thread id is invalid')),
  )
  handleWhenUnlocked('attachments:getForMoment', (id) =>
    getActiveImageAttachmentsForMoment(requireId(id, 'Moment id is invalid')),
  )
}

function requireImageInput(image: unknown): ImportImageAttachmentInput {
  if (typeof image !== 'object' || image === null) throw new Error('Image input is required')
  const { entryId, blockId, originalName, declaredMimeType, bytes } = image as Record<string, unknown>
  const texts = [entryId, blockId, originalName, declaredMimeType]
  const isValid =
    texts.every((text) => typeof text === 'string') &&
    bytes instanceof Uint8Array &&
    bytes.length <= MAX_ATTACHMENT_SOURCE_BYTES
  if (!isValid) throw new Error('Image input is invalid')
  return image as ImportImageAttachmentInput
}

function requireText(value: unknown, errorMessage: string): string {
  if (typeof value !== 'string') throw new Error(errorMessage)
  return value
}

function requireId(value: unknown, errorMessage: string): string {
  const id = requireText(value, errorMessage)
  if (!id.trim()) throw new Error(errorMessage)
  return id
}
