/** How an image comes into the journal: into a placeholder that the editor has put into the entry's text before. */

import { randomUUID } from 'node:crypto'
import { rm } from 'node:fs/promises'
import { basename } from 'node:path'
import type { EntryRow } from '#db/records/journal.ts'
import { ATTACHMENT_ENCRYPTION_VERSION } from '#services/attachments/envelope.ts'
import { writeAttachmentEnvelopeAtomically } from '#services/attachments/envelope-files.ts'
import type { NormalizedImage } from '#services/attachments/worker-messages.ts'
import {
  createAttachmentUrl,
  type ImportedImageAttachment,
  type ImportImageAttachmentInput,
  isSupportedImageMimeType,
  MAX_ATTACHMENT_SOURCE_BYTES,
  UNSUPPORTED_IMAGE,
} from '#shared/attachments.ts'
import { type EntryBlock, walkBlocks } from '#shared/entry-document.ts'
import { collectAttachmentIds, parseEntryContent } from '#shared/entry-images.ts'
import { getActiveUserId, getDatabase } from '../db/connection.ts'
import { reconcileEntryAttachmentsInTransaction } from '../db-ops/entry-images.ts'
import { insertRow, nextWriteTime, notifyLocalWrite, updateRow } from '../db-ops/records.ts'
import { getAttachmentPath } from '../paths.ts'
import { normalizeAndEncryptImage } from './normalizer.ts'

export async function importImageAttachment(input: ImportImageAttachmentInput): Promise<ImportedImageAttachment> {
  const userId = requireJournal()
  checkInput(input)
  findPlaceholder(input.entryId, input.blockId)

  const originalName = normalizeOriginalName(input.originalName)
  const image = await normalizeAndEncryptImage({ source: input.bytes, originalName })
  if (image.metadata.mimeType !== input.declaredMimeType) {
    throw new Error('The selected file type does not match its image contents')
  }
  // The user may have signed out meanwhile, and no folder may come back for a journal that is gone.
  if (requireJournal() !== userId) throw new Error(UNLOCK_FIRST)
  return placeImage(userId, input, image)
}

/** Puts an encrypted image into the place that waits for it. */
export async function placeImage(
  userId: string,
  { entryId, blockId }: Pick<ImportImageAttachmentInput, 'entryId' | 'blockId'>,
  { envelope, metadata }: NormalizedImage,
): Promise<ImportedImageAttachment> {
  const name = metadata.originalName
  const id = randomUUID()
  const url = createAttachmentUrl(id)
  const path = getAttachmentPath(id)
  await writeAttachmentEnvelopeAtomically(path, envelope)
  try {
    getDatabase().transaction(() => {
      // Read again: the text may have changed since, and keeps those changes.
      const { blocks, placeholder } = findPlaceholder(entryId, blockId)
      const now = nextWriteTime()
      const attachment = {
        id,
        entry_id: entryId,
        attachment_type: 'image',
        storage_key: `${userId}/${id}.ovat`,
        metadata: JSON.stringify(metadata),
        encryption_version: ATTACHMENT_ENCRYPTION_VERSION,
      } as const
      insertRow('entry_attachments', attachment, now)
      placeholder.props = { ...placeholder.props, name, url, showPreview: true }
      reconcileEntryAttachmentsInTransaction(entryId, collectAttachmentIds(blocks), now)
      updateRow('entries', entryId, { content: JSON.stringify(blocks) }, now)
    })()
  } catch (error) {
    await rm(path, { force: true }).catch(() => {})
    throw error
  }
  // A page that was opened meanwhile must hear of the image, or its next save drops it.
  notifyLocalWrite('attachment mutation')
  const { mimeType, width, height, bytes } = metadata
  return { id, entryId, url, name, mimeType, width, height, bytes }
}

const UNLOCK_FIRST = 'The journal must be unlocked to add an image'

function requireJournal(): string {
  const userId = getActiveUserId()
  if (!userId) throw new Error(UNLOCK_FIRST)
  return userId
}

function checkInput({ declaredMimeType, bytes, entryId, blockId }: ImportImageAttachmentInput) {
  if (!isSupportedImageMimeType(declaredMimeType)) throw new Error(UNSUPPORTED_IMAGE)
  if (!(bytes instanceof Uint8Array) || bytes.length === 0) throw new Error('The selected image is empty')
  if (bytes.length > MAX_ATTACHMENT_SOURCE_BYTES) throw new Error('The selected image is larger than 25 MB')
  if (!entryId || !blockId) throw new Error('An entry and image block are required')
}

/** The image block that waits for the image, within the blocks of the entry's present text. */
function findPlaceholder(entryId: string, blockId: string): { blocks: EntryBlock[]; placeholder: EntryBlock } {
  const entry = getDatabase()
    .prepare<[string], Pick<EntryRow, 'content'>>(
      'select content from entries where id = ? and not is_finished and deleted_at is null',
    )
    .get(entryId)
  if (!entry) throw new Error('This journal entry cannot accept images')
  const blocks = parseEntryContent(entry.content)
  for (const block of walkBlocks(blocks)) {
    if (block.id !== blockId) continue
    if (block.type === 'image') return { blocks, placeholder: block }
    break
  }
  throw new Error('The image placeholder no longer exists in this entry')
}

/** A file name without its folders, and never empty. */
function normalizeOriginalName(name: string): string {
  return (basename(name.replaceAll('\0', '')).trim() || 'image').slice(0, 255)
}
