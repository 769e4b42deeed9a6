/**
 * Prepares an image for the journal: rotates it upright, shrinks it, removes metadata such as the place where it was
 * taken, and encrypts it. The original file is not stored.
 */

import sharp, { type Sharp } from 'sharp'
import { encryptAttachmentBytes, MAX_ATTACHMENT_PLAINTEXT_BYTES } from '#services/attachments/envelope.ts'
import type { NormalizedImage, NormalizeImageJob } from '#services/attachments/worker-messages.ts'
import { hexToBytes } from '#services/crypto/encoding.ts'
import { wipe } from '#services/crypto/sodium.ts'
import {
  extensionForImageMimeType,
  type SupportedImageMimeType,
  UNSUPPORTED_IMAGE_MESSAGE,
} from '#shared/attachments.ts'

const MAX_ATTACHMENT_PIXELS = 40_000_000
/**
 * The longer side of an image is reduced to the first of these lengths, in pixels. If the file is still too large, the
 * next length is tried.
 */
const MAX_EDGES = [2560, 2048, 1600, 1280]

/**
 * Options for reading the original image. The number of pixels is checked before decoding, because even a small file
 * can need gigabytes of memory when it is decoded.
 */
const DECODER_OPTIONS = { pages: 1, failOn: 'error', limitInputPixels: MAX_ATTACHMENT_PIXELS } as const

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
    const format = await detectFormat(source)
    const { data: image, info } = await encodeWithinLimit(source, format)
    try {
      const { width, height } = info
      if (!width || !height) throw new Error('The normalized image dimensions could not be read')
      const { originalName } = job
      const { mimeType } = format
      const extension = extensionForImageMimeType(mimeType)
      return {
        envelope: encryptImage(image, job.encryptionKey),
        metadata: { version: 1, originalName, mimeType, extension, width, height, bytes: image.length },
      }
    } finally {
      wipe(image)
    }
  } finally {
    wipe(source)
  }
}

/**
 * The first bytes of JPEG, PNG and WebP files. Other files are refused before decoding. The decoder supports many more
 * formats, and each could have security flaws of its own.
 */
const SUPPORTED_SIGNATURE = /^(\xff\xd8\xff|\x89PNG|RIFF.{4}WEBP)/s

/** Detects the format from the file's contents, and throws if the image can't be accepted. */
async function detectFormat(source: Buffer): Promise<Format> {
  if (!SUPPORTED_SIGNATURE.test(source.toString('latin1', 0, 12))) throw new Error(UNSUPPORTED_IMAGE_MESSAGE)
  const { format: name, width, height, pages = 1 } = await sharp(source, DECODER_OPTIONS).metadata()
  const format = FORMATS[name]
  if (!format) throw new Error(UNSUPPORTED_IMAGE_MESSAGE)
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
  const uprightImage = sharp(source, DECODER_OPTIONS).autoOrient()
  const resizedImage = uprightImage.resize({ width: maxEdge, height: maxEdge, fit: 'inside', withoutEnlargement: true })
  return encode(resizedImage).toBuffer({ resolveWithObject: true })
}

function encryptImage(image: Buffer, encryptionKey: string): Buffer {
  const dek = hexToBytes(encryptionKey)
  try {
    return encryptAttachmentBytes(image, dek)
  } finally {
    wipe(dek)
  }
}
