import { isSupportedImageMimeType, type SupportedImageMimeType } from '#shared/attachments.ts'

/** What is known of a stored image without opening it. It is kept as JSON in its row, and encrypted by sync. */
export interface AttachmentMetadata {
  version: 1
  originalName: string
  mimeType: SupportedImageMimeType
  extension: 'jpg' | 'png' | 'webp'
  width: number
  height: number
  /** Length of the image itself, which ties the row to its file. */
  bytes: number
}

/** Answers null for a text that describes no image. Rows also come from other devices. */
export function parseAttachmentMetadata(text: string): AttachmentMetadata | null {
  let metadata: Partial<AttachmentMetadata> | null
  try {
    metadata = JSON.parse(text)
  } catch {
    return null
  }
  const isSound =
    typeof metadata?.originalName === 'string' &&
    isSupportedImageMimeType(metadata.mimeType) &&
    [metadata.width, metadata.height, metadata.bytes].every((size) => Number.isSafeInteger(size) && Number(size) >= 0)
  return isSound ? (metadata as AttachmentMetadata) : null
}
