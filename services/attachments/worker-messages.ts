import type { AttachmentMetadata } from './metadata.ts'

export interface NormalizeImageJob {
  /** Contents of the file that the user has chosen. */
  source: Uint8Array
  originalName: string
  /** The data-encryption key, as 64 hexadecimal characters. */
  encryptionKey: string
}

export interface NormalizedImage {
  envelope: Uint8Array
  metadata: AttachmentMetadata
}

export type ToAttachmentWorker = { type: 'normalize'; payload: NormalizeImageJob }

export type FromAttachmentWorker = { type: 'result'; payload: NormalizedImage } | { type: 'error'; error: string }
