/** Adds images to entries. The editor first adds an empty image block to the text, as a placeholder for the image. */

import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { basename } from 'node:path'
import type { EntryAttachmentRow, EntryRow } from '#db/records/journal.ts'
import { ATTACHMENT_ENCRYPTION_VERSION } from '#services/attachments/envelope.ts'
import { writeAttachmentEnvelopeAtomically } from '#services/attachments/envelope-files.ts'
import type { NormalizedImage } from '#services/attachments/worker-messages.ts'
import {
  createAttachmentUrl,
  type ImportedImageAttachment,
  type ImportImageAttachmentInput,
  isSupportedImageMimeType,
  MAX_ATTACHMENT_SOURCE_BYTES,
  UNSUPPORTED_IMAGE_MESSAGE,
} from '#shared/attachments.ts'
import { type EntryBlock, walkBlocks } from '#shared/entry-document.ts'
import { collectAttachmentIds, parseEntryContent } from '#shared/entry-images.ts'
import { getActiveUserId, getDatabase } from '../db/connection.ts'
import { reconcileEntryAttachmentsInTransaction } from '../db-ops/entry-images.ts'
import { insertRow, nextWriteTime, notifyLocalWrite, updateRow } from '../db-ops/records.ts'
import { getAttachmentPath } from '../paths.ts'
import { normalizeAndEncryptImage } from './normalizer.ts'

export async function importImageAttachment(input: ImportImageAttachmentInput): Promise<ImportedImageAttachment> {
  const userId = requireActiveUserId()
  validateInput(input)
  requirePlaceholder(input.entryId, input.blockId)

  const originalName = normalizeOriginalName(input.originalName)
  const image = await normalizeAndEncryptImage({ source: input.bytes, originalName })
  if (image.metadata.mimeType !== input.declaredMimeType) {
    throw new Error('The selected file type does not match its image contents')
  }
  // The user may have signed out and deleted the journal in the meantime. Writing the image would create the journal's
  // folder again.
  if (requireActiveUserId() !== userId) throw new Error(UNLOCK_FIRST)
  return saveImageInEntry(userId, input, image)
}

/** Stores an encrypted image, and turns the placeholder in the entry into this image. */
export async function saveImageInEntry(
  userId: string,
  { entryId, blockId }: Pick<ImportImageAttachmentInput, 'entryId' | 'blockId'>,
  { envelope, metadata }: NormalizedImage,
): Promise<ImportedImageAttachment> {
  const { originalName: name, mimeType, width, height, bytes } = metadata
  const id = randomUUID()
  const url = createAttachmentUrl(id)
  const path = getAttachmentPath(id)
  await writeAttachmentEnvelopeAtomically(path, envelope)
  try {
    const row = {
      id,
      entry_id: entryId,
      attachment_type: 'image',
      storage_key: `${userId}/${id}.ovat`,
      metadata: JSON.stringify(metadata),
      encryption_version: ATTACHMENT_ENCRYPTION_VERSION,
    } as const
    getDatabase().transaction(() => insertImageInTransaction(row, blockId, { name, url }))()
  } catch (error) {
    await rm(path, { force: true }).catch(() => {})
    throw error
  }
  // Notify pages that have opened this entry in the meantime. Otherwise their next save would remove the image.
  notifyLocalWrite('attachment mutation')
  return { id, entryId, url, name, mimeType, width, height, bytes }
}

/** Inserts the database row of an image, and puts the image's name and URL into the placeholder in the entry's text. */
function insertImageInTransaction(
  row: Partial<EntryAttachmentRow> & { entry_id: string },
  blockId: string,
  { name, url }: { name: string; url: string },
): void {
  // Read the text again. It may have changed while the image was being prepared.
  const { blocks, placeholder } = requirePlaceholder(row.entry_id, blockId)
  const now = nextWriteTime()
  insertRow('entry_attachments', row, now)
  placeholder.props = { ...placeholder.props, name, url, showPreview: true }
  reconcileEntryAttachmentsInTransaction(row.entry_id, collectAttachmentIds(blocks), now)
  updateRow('entries', row.entry_id, { content: JSON.stringify(blocks) }, now)
}

const UNLOCK_FIRST = 'The journal must be unlocked to add an image'

function requireActiveUserId(): string {
  const userId = getActiveUserId()
  if (!userId) throw new Error(UNLOCK_FIRST)
  return userId
}

function validateInput({ declaredMimeType, bytes, entryId, blockId }: ImportImageAttachmentInput) {
  if (!isSupportedImageMimeType(declaredMimeType)) throw new Error(UNSUPPORTED_IMAGE_MESSAGE)
  if (!(bytes instanceof Uint8Array) || bytes.length === 0) throw new Error('The selected image is empty')
  if (bytes.length > MAX_ATTACHMENT_SOURCE_BYTES) throw new Error('The selected image is larger than 25 MB')
  if (!entryId || !blockId) throw new Error('An entry and image block are required')
}

/** Returns all blocks of the entry's current text, and the one among them that is the placeholder for the new image. */
function requirePlaceholder(entryId: string, blockId: string): { blocks: EntryBlock[]; placeholder: EntryBlock } {
  const entry = getDatabase()
    .prepare<[string], Pick<EntryRow, 'content'>>(
      'select content from entries where id = ? and not is_finished and deleted_at is null',
    )
    .get(entryId)
  if (!entry) throw new Error('This journal entry cannot accept images')
  const blocks = parseEntryContent(entry.content)
  const placeholder = findBlockById(blocks, blockId)
  if (placeholder?.type !== 'image') throw new Error('The image placeholder no longer exists in this entry')
  return { blocks, placeholder }
}

function findBlockById(blocks: EntryBlock[], id: string): EntryBlock | undefined {
  for (const block of walkBlocks(blocks)) if (block.id === id) return block
}

function normalizeOriginalName(name: string): string {
  const fileName = basename(name.replaceAll('\0', '')).trim() || 'image'
  return fileName.slice(0, 255)
}
