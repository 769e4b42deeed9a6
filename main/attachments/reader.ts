import { decryptAttachmentBytes } from '#services/attachments/envelope.ts'
import { readAttachmentEnvelope } from '#services/attachments/envelope-files.ts'
import { type AttachmentMetadata, parseAttachmentMetadata } from '#services/attachments/metadata.ts'
import { wipe } from '#services/crypto/sodium.ts'
import type { ImageAttachmentReadResult } from '#shared/attachments.ts'
import { getDEK } from '../crypto/unlocked-key.ts'
import { getDatabase } from '../db/connection.ts'
import { noteDamagedImage } from '../db-ops/damaged-images.ts'
import { getAttachmentPath } from '../paths.ts'

/** An image of the journal, decrypted. The caller owns the bytes, and wipes them where they don't go to a window. */
export async function readImageAttachment(attachmentId: string): Promise<ImageAttachmentReadResult> {
  const metadata = getImageMetadata(attachmentId)
  const bytes = metadata && (await openImageFile(attachmentId, metadata))
  return metadata && bytes ? { status: 'available', bytes, mimeType: metadata.mimeType } : { status: 'missing' }
}

/** Answers null when the journal has no such image. */
export function getImageMetadata(attachmentId: string): AttachmentMetadata | null {
  const stored = getDatabase()
    .prepare<[string], string>(
      "select metadata from entry_attachments where id = ? and attachment_type = 'image' and deleted_at is null",
    )
    .pluck()
    .get(attachmentId)
  if (stored === undefined) return null
  const metadata = parseAttachmentMetadata(stored)
  if (!metadata) throw new Error('Attachment metadata is invalid')
  return metadata
}

/** By what its row said, whether or not the row is still there. Answers null when the file is not on this device. */
export async function openImageFile(attachmentId: string, metadata: AttachmentMetadata): Promise<Buffer | null> {
  try {
    const envelope = await readAttachmentEnvelope(getAttachmentPath(attachmentId))
    return envelope && openEnvelope(envelope, metadata)
  } catch (error) {
    noteDamagedImage(attachmentId)
    throw error
  }
}

function openEnvelope(envelope: Buffer, metadata: AttachmentMetadata): Buffer {
  const image = decryptAttachmentBytes(envelope, getDEK())
  if (image.length === metadata.bytes) return image
  wipe(image)
  throw new Error('Attachment size does not match its authenticated metadata')
}
