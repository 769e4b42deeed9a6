import { randomUUID } from 'node:crypto'
import {
  extractNonJson,
  type Kind,
  MAX_INLINE_BYTES,
  type Message,
  type Placeholder,
  restoreValue,
  SLICE_BYTES,
} from './messages.ts'

/**
 * The main process's end of the connection to one loaded page. Each page load creates a new connection, because the new
 * page counts its requests from 1 again. A late response to the old page could otherwise reach a request of the new page.
 */
export class PageConnection {
  readonly #write: (text: string) => Promise<void>
  readonly #downloadUrl: string
  readonly #uploads = new Map<string, Uint8Array>()
  readonly #downloads = new Map<string, { bytes: Uint8Array; slicesLeft: number }>()

  /** The page fetches large responses from one-time URLs that begin with `downloadUrl`. */
  constructor(write: (text: string) => Promise<void>, downloadUrl: string) {
    this.#write = write
    this.#downloadUrl = downloadUrl
  }

  /** Sends a message to the page. Resolves when the page has received it, or has closed. */
  send(kind: Kind, id: number, channel: string, args: unknown[]): Promise<void> {
    const { values, extracted } = extractNonJson(args)
    const placeholders = extracted.map(({ path, bytes }): Placeholder => {
      if (!bytes) return { path }
      // Only results may leave out large data, which the page then fetches separately. Other messages contain all their
      // data, so that they arrive in the order in which they were sent.
      const isInline = kind !== 'result' || bytes.length <= MAX_INLINE_BYTES
      if (isInline) return { path, base64: toBase64(bytes) }
      return { path, transfer: this.#createDownload(bytes), length: bytes.length }
    })
    return this.#write(JSON.stringify([kind, id, channel, values, placeholders] satisfies Message))
  }

  /**
   * Reads a text from the page. Returns the message, or undefined if the text is only a slice of the bytes for a later
   * message.
   */
  receive(text: string): Message | undefined {
    if (!text.startsWith('[')) {
      this.#storeUploadSlice(text)
      return
    }
    const message: Message = JSON.parse(text)
    const [, , , values, placeholders] = message
    if (!Array.isArray(values)) throw new Error('Malformed message')
    for (const placeholder of placeholders) restoreValue(values, placeholder.path, this.#takeBytes(placeholder))
    return message
  }

  /**
   * Returns the value that a placeholder has replaced in a message. It is either bytes or `undefined`, because JSON can
   * represent neither.
   */
  #takeBytes({ base64, transfer }: Placeholder): Uint8Array | undefined {
    if (transfer !== undefined) {
      const upload = this.#uploads.get(transfer)
      this.#uploads.delete(transfer)
      return upload
    }
    return base64 === undefined ? undefined : new Uint8Array(Buffer.from(base64, 'base64'))
  }

  /** Returns one slice of a large response, or undefined if there is none. Frees the bytes after the last slice. */
  takeDownloadSlice(transfer: string, index: number): Uint8Array | undefined {
    const download = this.#downloads.get(transfer)
    if (!download) return
    download.slicesLeft -= 1
    if (download.slicesLeft === 0) this.#downloads.delete(transfer)
    return download.bytes.subarray(index * SLICE_BYTES, (index + 1) * SLICE_BYTES)
  }

  #createDownload(bytes: Uint8Array): string {
    const transfer = randomUUID()
    // Copy the bytes, because the caller may change or wipe them before the page has fetched them.
    this.#downloads.set(transfer, { bytes: new Uint8Array(bytes), slicesLeft: Math.ceil(bytes.length / SLICE_BYTES) })
    return this.#downloadUrl + transfer
  }

  /**
   * Stores one slice of a large byte array. The text has the format "<transfer id> <total length> <offset> <base64>".
   */
  #storeUploadSlice(text: string): void {
    const [transfer = '', length, offset] = text.slice(0, 100).split(' ', 3) // the base64 text is long, so don't split it
    let upload = this.#uploads.get(transfer)
    if (!upload) {
      upload = new Uint8Array(Number(length))
      this.#uploads.set(transfer, upload)
    }
    const base64 = text.slice(text.lastIndexOf(' ') + 1)
    Buffer.from(upload.buffer).write(base64, Number(offset), 'base64')
  }
}

const toBase64 = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64')
