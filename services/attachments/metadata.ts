import { isSupportedImageMimeType, type SupportedImageMimeType } from '#shared/attachments.ts'

/** Describes a stored image. The image's row contains it as JSON, which sync encrypts before uploading it. */
export interface AttachmentMetadata {
  version: 1
  originalName: string
  mimeType: SupportedImageMimeType
  extension: 'jpg' | 'png' | 'webp'
  width: number
  height: number
  /** Length of the decrypted image. A file with another length doesn't belong to this row. */
  bytes: number
}

/** Returns null if the text isn't valid metadata. Invalid metadata can come from other devices. */
export function parseAttachmentMetadata(text: string): AttachmentMetadata | null {
  let metadata: Partial<AttachmentMetadata> | null
  try {
    metadata = JSON.parse(text)
  } catch {
    return null
  }
  if (typeof metadata?.originalName !== 'string' || !isSupportedImageMimeType(metadata.mimeType)) return null
  const hasValidSizes = [metadata.width, metadata.height, metadata.bytes].every(isSize)
  return hasValidSizes ? (metadata as AttachmentMetadata) : null
}

const isSize = (value: unknown) => Number.isSafeInteger(value) && Number(value) >= 0
