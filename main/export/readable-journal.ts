/** Turns the days of the journal into Markdown whose images are files beside it. */

import { setImmediate as nextTurn } from 'node:timers/promises'
import type { AttachmentMetadata } from '#services/attachments/metadata.ts'
import { wipe } from '#services/crypto/sodium.ts'
import { createLogger } from '#services/logging/logger.ts'
import { extensionForImageMimeType, parseAttachmentUrl } from '#shared/attachments.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { EntryBlock } from '#shared/entry-document.ts'
import { parseEntryContent } from '#shared/entry-images.ts'
import { errorText } from '#shared/error-text.ts'
import { writeMarkdown } from '#shared/markdown/write-markdown.ts'
import { getImageMetadata, openImageFile } from '../attachments/reader.ts'
import { getActiveUserId } from '../db/connection.ts'
import { getEntriesForMarkdownExport } from '../db-ops/entries.ts'

const log = createLogger('MarkdownExport')

export interface ReadableJournal {
  days: { date: DayKey; markdown: Buffer }[]
  skippedDates: DayKey[]
  /** By their place in the archive, in the order in which the days show them. */
  images: Map<string, ExportedImage>
  missingAttachmentIds: Set<string>
}

/** What it takes to open an image again, even if it is deleted from the journal meanwhile. */
interface ExportedImage {
  id: string
  metadata: AttachmentMetadata
}

export async function convertJournal(userId: string): Promise<ReadableJournal> {
  const journal: ReadableJournal = { days: [], skippedDates: [], images: new Map(), missingAttachmentIds: new Set() }
  for (const { entry_date: date, content } of getEntriesForMarkdownExport()) {
    try {
      const blocks = await withImageFiles(parseEntryContent(content), journal)
      journal.days.push({ date, markdown: Buffer.from(`${writeMarkdown(blocks)}\n`) })
    } catch {
      // The error stays here: the parser's own quotes the text.
      log.warn('Skipped entry during markdown conversion', { entryDate: date })
      journal.skippedDates.push(date)
    }
    await nextTurn()
    // The images of a journal that was locked meanwhile are not missing.
    if (getActiveUserId() !== userId) throw new Error('Not authenticated')
  }
  return journal
}

/** The blocks with each image named by its place in the archive, or replaced by a note that it is unavailable. */
async function withImageFiles(blocks: EntryBlock[], journal: ReadableJournal): Promise<EntryBlock[]> {
  const prepared: EntryBlock[] = []
  for (const block of blocks) {
    const readable = block.type === 'image' ? await withImageFile(block, journal) : block
    // Words and further images can be indented under an image, too.
    const { children } = block
    prepared.push(
      Array.isArray(children) ? { ...readable, children: await withImageFiles(children, journal) } : readable,
    )
  }
  return prepared
}

async function withImageFile(block: EntryBlock, journal: ReadableJournal): Promise<EntryBlock> {
  const url = await findImageFile(block.props?.url, journal)
  return url ? { ...block, props: { ...block.props, url } } : unavailableImageBlock(block)
}

function unavailableImageBlock({ id, props }: EntryBlock): EntryBlock {
  const [name, caption] = [props?.name, props?.caption].map((text) => (typeof text === 'string' ? text.trim() : ''))
  const note = name ? `[Image unavailable: ${name}]` : '[Image unavailable]'
  const text = caption ? `${note}\n${caption}` : note
  return { id, type: 'paragraph', props: {}, content: [{ type: 'text', text, styles: {} }] }
}

async function findImageFile(url: unknown, { images, missingAttachmentIds }: ReadableJournal): Promise<string | null> {
  const id = parseAttachmentUrl(url)
  if (!id || missingAttachmentIds.has(id)) return null
  try {
    const metadata = getImageMetadata(id)
    const place = metadata && `attachments/${id}.${extensionForImageMimeType(metadata.mimeType)}`
    if (place && (images.has(place) || (await canBeOpened(id, metadata)))) {
      images.set(place, { id, metadata })
      return place
    }
  } catch (error) {
    const details = { attachmentId: id.slice(0, 8), error: errorText(error) }
    log.warn('Included an unavailable-image marker in the export', details)
  }
  missingAttachmentIds.add(id)
  return null
}

/** All images together would not fit into memory, so each is opened only to see, and again when its turn comes. */
async function canBeOpened(id: string, metadata: AttachmentMetadata): Promise<boolean> {
  const image = await openImageFile(id, metadata)
  if (image) wipe(image)
  return image !== null
}

/** The texts already name this image, so an archive without it would be broken. */
export async function openExportedImage({ id, metadata }: ExportedImage): Promise<Buffer> {
  const image = await openImageFile(id, metadata)
  if (!image) throw new Error('An image could not be opened any more')
  return image
}
