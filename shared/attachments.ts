import type { DayKey } from './day-key.ts'

export interface ImportImageAttachmentInput {
  entryId: string
  /** The placeholder block that waits for the image. */
  blockId: string
  originalName: string
  declaredMimeType: string
  bytes: Uint8Array
}

/** `bytes`, `width` and `height` are those of the normalised image. */
export interface ImportedImageAttachment {
  id: string
  entryId: string
  /** What the image block names the image by. */
  url: string
  name: string
  mimeType: string
  width: number
  height: number
  bytes: number
}

export type ImageAttachmentReadResult =
  { status: 'available'; bytes: Uint8Array; mimeType: string } | { status: 'missing' }

export interface AttachmentImageItem {
  id: string
  name: string
  mimeType: string
  width: number
  height: number
}

export type DatedAttachmentImageItem = AttachmentImageItem & { date: DayKey }
