/**
 * Makes the journal's own copy of an image that someone chose: upright, bounded in size, without the place, camera and
 * time that the file told of, and encrypted. The file itself is never kept.
 */

import sharp, { type Sharp } from 'sharp'
import { encryptAttachmentBytes, MAX_ATTACHMENT_PLAINTEXT_BYTES } from '#services/attachments/envelope.ts'
import type { NormalizedImage, NormalizeImageJob } from '#services/attachments/worker-messages.ts'
import { hexToBytes } from '#services/crypto/encoding.ts'
import { wipe } from '#services/crypto/sodium.ts'
import { extensionForImageMimeType, type SupportedImageMimeType, UNSUPPORTED_IMAGE } from '#shared/attachments.ts'

const MAX_ATTACHMENT_PIXELS = 40_000_000
/** The longer side. Smaller ones are tried while the result is too large. */
const MAX_EDGES = [2560, 2048, 1600, 1280]

/** The limit holds before anything is decoded: a small file can unfold to gigabytes. */
const DECODING = { pages: 1, failOn: 'error', limitInputPixels: MAX_ATTACHMENT_PIXELS } as const

type Format = { mimeType: SupportedImageMimeType; encode: (image: Sharp) => Sharp }

const FORMATS: Record<string, Format> = {
  jpeg: {
    mimeType: 'image/jpeg',
    encode: (image) => image.jpeg({ quality: 85, mozjpeg: true }),
  },
  png: {
    mimeType: 'image/png',
    encode: (image) => image.png({ compressionLevel: 9, adaptiveFiltering: true }),
  },
  webp: {
    mimeType: 'image/webp',
    encode: (image) => image.webp({ quality: 85 }),
  },
}

export async function normalizeAndEncryptAttachmentImage(job: NormalizeImageJob): Promise<NormalizedImage> {
  const source = Buffer.from(job.source.buffer, job.source.byteOffset, job.source.byteLength)
  try {
    const format = await checkSource(source)
    const { data: image, info } = await encodeWithinLimit(source, format)
    try {
      const { width, height } = info
      if (!width || !height) throw new Error('The normalized image dimensions could not be read')
      const { originalName } = job
      const { mimeType } = format
      const extension = extensionForImageMimeType(mimeType)
      return {
        envelope: encrypt(image, job.encryptionKey),
        metadata: { version: 1, originalName, mimeType, extension, width, height, bytes: image.length },
      }
    } finally {
      wipe(image)
    }
  } finally {
    wipe(source)
  }
}

/** What begins in another way never reaches a decoder: it knows many more formats, each with its own old code. */
const SUPPORTED_BEGINNING = /^(\xff\xd8\xff|\x89PNG|RIFF.{4}WEBP)/s

/** Goes by what the file contains, never by its name. */
async function checkSource(source: Buffer): Promise<Format> {
  if (!SUPPORTED_BEGINNING.test(source.toString('latin1', 0, 12))) throw new Error(UNSUPPORTED_IMAGE)
  const { format: name, width, height, pages = 1 } = await sharp(source, DECODING).metadata()
  const format = FORMATS[name]
  if (!format) throw new Error(UNSUPPORTED_IMAGE)
  if (!width || !height || width * height > MAX_ATTACHMENT_PIXELS) {
    throw new Error('Image dimensions are invalid or too large')
  }
  if (pages !== 1) throw new Error('Animated or multi-page images are not supported')
  return format
}

async function encodeWithinLimit(source: Buffer, format: Format) {
  for (const maxEdge of MAX_EDGES) {
    const encoded = await encodeAtEdge(source, format, maxEdge)
    if (encoded.data.length <= MAX_ATTACHMENT_PLAINTEXT_BYTES) return encoded
    wipe(encoded.data)
  }
  throw new Error('The normalized image is larger than 5 MB')
}

function encodeAtEdge(source: Buffer, { encode }: Format, maxEdge: number) {
  const upright = sharp(source, DECODING).autoOrient()
  const bounded = upright.resize({ width: maxEdge, height: maxEdge, fit: 'inside', withoutEnlargement: true })
  return encode(bounded).toBuffer({ resolveWithObject: true })
}

function encrypt(image: Buffer, encryptionKey: string): Buffer {
  const dek = hexToBytes(encryptionKey)
  try {
    return encryptAttachmentBytes(image, dek)
  } finally {
    wipe(dek)
  }
}
