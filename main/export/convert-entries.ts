/**
 * Converts the entries of the journal to Markdown for the export. The Markdown refers to the images as separate files.
 */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AttachmentMetadata } from '#services/attachments/metadata.ts'
import { wipe } from '#services/crypto/sodium.ts'
import { createLogger } from '#services/logging/logger.ts'
import { extensionForImageMimeType, parseAttachmentUrl } from '#shared/attachments.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { EntryBlock } from '#shared/entry-document.ts'
import { parseEntryContent } from '#shared/entry-images.ts'
import { getErrorMessage } from '#shared/error-message.ts'
import { blocksToMarkdown } from '#shared/markdown/blocks-to-markdown.ts'
import { decryptImageFile, getImageMetadata } from '../attachments/reader.ts'
import { getActiveUserId } from '../db/connection.ts'
import { getEntriesForMarkdownExport } from '../db-ops/entries.ts'

const log = createLogger('MarkdownExport')

export interface ConvertedJournal {
  days: { date: DayKey; markdown: Buffer }[]
  skippedDates: DayKey[]
  /** The images by their path in the archive, in the order in which they first appear in the journal. */
  images: Map<string, ExportedImage>
  missingAttachmentIds: Set<string>
}

/**
 * An image in the export. Its metadata is kept in memory, because the user may delete the image from the journal during
 * the export.
 */
interface ExportedImage {
  id: string
  metadata: AttachmentMetadata
}

export async function convertEntriesToMarkdownFiles(userId: string): Promise<ConvertedJournal> {
  const journal: ConvertedJournal = { days: [], skippedDates: [], images: new Map(), missingAttachmentIds: new Set() }
  for (const { entry_date: date, content } of getEntriesForMarkdownExport()) {
    try {
      const blocks = await prepareBlocksAndAttachments(parseEntryContent(content), journal)
      const markdown = Buffer.from(`${blocksToMarkdown(blocks)}\n`)
      journal.days.push({ date, markdown })
    } catch {
      // Don't log the error, because the parser's message quotes the text.
      log.warn('Skipped entry during markdown conversion', { entryDate: date })
      journal.skippedDates.push(date)
    }
    await nextTurn()
    // If the journal was locked in the meantime, its images can't be decrypted. Stop then, instead of exporting the
    // journal as if its images were missing.
    if (getActiveUserId() !== userId) throw new Error('Not authenticated')
  }
  return journal
}

/**
 * Returns the blocks with each image URL replaced by the image's path in the archive, and adds the images to `journal`.
 * Images that can't be read are replaced by a text.
 */
async function prepareBlocksAndAttachments(blocks: EntryBlock[], journal: ConvertedJournal): Promise<EntryBlock[]> {
  const preparedBlocks: EntryBlock[] = []
  for (const block of blocks) {
    const prepared = block.type === 'image' ? await exportImageBlock(block, journal) : block
    if (Array.isArray(block.children)) {
      // The indented blocks below this one. Images can have them, too.
      const children = await prepareBlocksAndAttachments(block.children, journal)
      preparedBlocks.push({ ...prepared, children })
    } else {
      preparedBlocks.push(prepared)
    }
  }
  return preparedBlocks
}

async function exportImageBlock(block: EntryBlock, journal: ConvertedJournal): Promise<EntryBlock> {
  const path = await addImageToExport(block.props?.url, journal)
  if (!path) return unavailableImageBlock(block)
  return { ...block, props: { ...block.props, url: path } }
}

function unavailableImageBlock({ id, props }: EntryBlock): EntryBlock {
  const trimIfText = (value: unknown) => (typeof value === 'string' ? value.trim() : '')
  const name = trimIfText(props?.name)
  const caption = trimIfText(props?.caption)
  const note = name ? `[Image unavailable: ${name}]` : '[Image unavailable]'
  const text = caption ? `${note}\n${caption}` : note
  return { id, type: 'paragraph', props: {}, content: [{ type: 'text', text, styles: {} }] }
}

/** Returns the path of the image in the archive, or null if the image can't be read. */
async function addImageToExport(
  url: unknown,
  { images, missingAttachmentIds }: ConvertedJournal,
): Promise<string | null> {
  const id = parseAttachmentUrl(url)
  if (!id || missingAttachmentIds.has(id)) return null
  const image = await findReadableImage(id, images)
  if (!image) {
    missingAttachmentIds.add(id)
    return null
  }
  const path = getPathInArchive(image)
  images.set(path, image)
  return path
}

const getPathInArchive = ({ id, metadata }: ExportedImage) =>
  `attachments/${id}.${extensionForImageMimeType(metadata.mimeType)}`

/**
 * Returns null if the image can't be read. To check this, the image is decrypted, unless it is already in the export.
 */
async function findReadableImage(
  id: string,
  exportedImages: Map<string, ExportedImage>,
): Promise<ExportedImage | null> {
  try {
    const metadata = getImageMetadata(id)
    if (!metadata) return null
    const image = { id, metadata }
    const isReadable = exportedImages.has(getPathInArchive(image)) || (await isImageReadable(image))
    return isReadable ? image : null
  } catch (error) {
    const details = { attachmentId: id.slice(0, 8), error: getErrorMessage(error) }
    log.warn('Included an unavailable-image marker in the export', details)
    return null
  }
}

/**
 * Decrypts an image only to find out whether that works. It is decrypted again when it is written to the archive,
 * because all images together don't fit into memory.
 */
async function isImageReadable({ id, metadata }: ExportedImage): Promise<boolean> {
  const image = await decryptImageFile(id, metadata)
  if (image) wipe(image)
  return image !== null
}

/** Decrypts an image. Throws an error if it can't be read any more, because the exported text already refers to it. */
export async function decryptImageForExport({ id, metadata }: ExportedImage): Promise<Buffer> {
  const image = await decryptImageFile(id, metadata)
  if (!image) throw new Error('An image could not be opened any more')
  return image
}
