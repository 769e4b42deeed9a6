import type { DayKey } from './day-key.ts'

/** The URL of an image block is this prefix followed by the image's UUID. Image blocks can't have other URLs. */
export const ATTACHMENT_URL_PREFIX = 'orvale-attachment:'

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[1-8][0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/i

export function createAttachmentUrl(attachmentId: string): string {
  if (!UUID.test(attachmentId)) throw new Error('Attachment id must be a UUID')
  return `${ATTACHMENT_URL_PREFIX}${attachmentId}`
}

/** Returns the id of the image, or null for any other URL. */
export function parseAttachmentUrl(url: unknown): string | null {
  if (typeof url !== 'string' || !url.startsWith(ATTACHMENT_URL_PREFIX)) return null
  const id = url.slice(ATTACHMENT_URL_PREFIX.length)
  return UUID.test(id) ? id : null
}

export const SUPPORTED_IMAGE_MIME_TYPES = ['image/jpeg', 'image/png', 'image/webp'] as const
export type SupportedImageMimeType = (typeof SUPPORTED_IMAGE_MIME_TYPES)[number]

/** The size limit for a file that the user adds. The image that is stored from it is smaller. */
export const MAX_ATTACHMENT_SOURCE_BYTES = 25 * 1024 * 1024

export const UNSUPPORTED_IMAGE_MESSAGE = 'Only JPEG, PNG, and WebP images are supported'

export function isSupportedImageMimeType(value: unknown): value is SupportedImageMimeType {
  return (SUPPORTED_IMAGE_MIME_TYPES as readonly unknown[]).includes(value)
}

export function extensionForImageMimeType(mimeType: string): 'jpg' | 'png' | 'webp' {
  if (mimeType === 'image/jpeg') return 'jpg'
  return mimeType === 'image/png' ? 'png' : 'webp'
}

export interface ImportImageAttachmentInput {
  entryId: string
  /** The id of the placeholder block that will show the image. */
  blockId: string
  originalName: string
  declaredMimeType: string
  bytes: Uint8Array
}

/** `bytes`, `width` and `height` describe the stored image, not the original file. */
export interface ImportedImageAttachment {
  id: string
  entryId: string
  /** The URL by which an image block refers to this image. */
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
