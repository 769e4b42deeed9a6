import { decryptAttachmentBytes } from '#services/attachments/envelope.ts'
import { readAttachmentEnvelope } from '#services/attachments/envelope-files.ts'
import { type AttachmentMetadata, parseAttachmentMetadata } from '#services/attachments/metadata.ts'
import { wipe } from '#services/crypto/sodium.ts'
import type { ImageAttachmentReadResult } from '#shared/attachments.ts'
import { getDEK } from '../crypto/unlocked-key.ts'
import { getDatabase } from '../db/connection.ts'
import { noteDamagedImage } from '../db-ops/damaged-images.ts'
import { getAttachmentPath } from '../paths.ts'

/** Returns a decrypted image. Wipe its bytes after use, unless they are sent to a window. */
export async function readImageAttachment(attachmentId: string): Promise<ImageAttachmentReadResult> {
  const metadata = getImageMetadata(attachmentId)
  if (!metadata) return { status: 'missing' }
  const bytes = await decryptImageFile(attachmentId, metadata)
  return bytes ? { status: 'available', bytes, mimeType: metadata.mimeType } : { status: 'missing' }
}

/** Returns null if the journal doesn't contain the image. */
export function getImageMetadata(attachmentId: string): AttachmentMetadata | null {
  const metadataJson = getDatabase()
    .prepare<[string], string>(
      "select metadata from entry_attachments where id = ? and attachment_type = 'image' and deleted_at is null",
    )
    .pluck()
    .get(attachmentId)
  if (metadataJson === undefined) return null
  const metadata = parseAttachmentMetadata(metadataJson)
  if (!metadata) throw new Error('Attachment metadata is invalid')
  return metadata
}

/**
 * Returns a decrypted image, or null if its file isn't on this device. Doesn't read the image's row, which may have
 * been deleted since the caller read the metadata.
 */
export async function decryptImageFile(attachmentId: string, metadata: AttachmentMetadata): Promise<Buffer | null> {
  try {
    const envelope = await readAttachmentEnvelope(getAttachmentPath(attachmentId))
    return envelope && decryptEnvelope(envelope, metadata)
  } catch (error) {
    noteDamagedImage(attachmentId)
    throw error
  }
}

function decryptEnvelope(envelope: Buffer, metadata: AttachmentMetadata): Buffer {
  const image = decryptAttachmentBytes(envelope, getDEK())
  if (image.length === metadata.bytes) return image
  wipe(image)
  throw new Error('Attachment size does not match its authenticated metadata')
}
