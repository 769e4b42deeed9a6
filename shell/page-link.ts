import { randomUUID } from 'node:crypto'
import { type Hole, INLINE_BYTES, type Kind, type Message, putBack, SLICE_BYTES, takeOut } from './wire.ts'

/**
 * The main process's end of the line to one loaded page. After a reload the page has a new one, so that no late answer
 * reaches a request of the new page that happens to have the same number.
 */
export class PageLink {
  readonly #write: (text: string) => Promise<void>
  readonly #addresses: string
  readonly #arriving = new Map<string, Uint8Array>()
  readonly #lent = new Map<string, { bytes: Uint8Array; slicesLeft: number }>()

  /** Large answers are fetched by the page from one-time addresses that begin with `addresses`. */
  constructor(write: (text: string) => Promise<void>, addresses: string) {
    this.#write = write
    this.#addresses = addresses
  }

  /** Resolves when the page has taken the message, or is gone. */
  send(kind: Kind, id: number, channel: string, given: unknown[]): Promise<void> {
    const { values, taken } = takeOut(given)
    const holes = taken.map(({ path, bytes }): Hole => {
      if (!bytes) return { path }
      // Notices keep their order, so all of a notice travels in its text.
      if (kind !== 'result' || bytes.length <= INLINE_BYTES) return { path, base64: asBase64(bytes) }
      return { path, transfer: this.#lend(bytes), length: bytes.length }
    })
    return this.#write(JSON.stringify([kind, id, channel, values, holes] satisfies Message))
  }

  /** Reads a text of the page: a message, or nothing yet when it was a slice of bytes that a later message needs. */
  read(text: string): Message | undefined {
    if (!text.startsWith('[')) {
      this.#takeSlice(text)
      return
    }
    const message: Message = JSON.parse(text)
    const [, , , values, holes] = message
    if (!Array.isArray(values)) throw new Error('Malformed message')
    for (const { path, base64, transfer } of holes) {
      if (transfer !== undefined) {
        putBack(values, path, this.#arriving.get(transfer))
        this.#arriving.delete(transfer)
      } else putBack(values, path, base64 === undefined ? undefined : new Uint8Array(Buffer.from(base64, 'base64')))
    }
    return message
  }

  /** One slice of a lent answer; after the last one the bytes are let go. */
  lentSlice(transfer: string, index: number): Uint8Array | undefined {
    const lent = this.#lent.get(transfer)
    if (!lent) return
    if (--lent.slicesLeft === 0) this.#lent.delete(transfer)
    return lent.bytes.subarray(index * SLICE_BYTES, (index + 1) * SLICE_BYTES)
  }

  #lend(bytes: Uint8Array): string {
    const transfer = randomUUID()
    // A copy: the caller may go on to change or wipe its bytes.
    this.#lent.set(transfer, { bytes: new Uint8Array(bytes), slicesLeft: Math.ceil(bytes.length / SLICE_BYTES) })
    return this.#addresses + transfer
  }

  /** "<transfer> <length of the whole> <offset> <base64>" */
  #takeSlice(text: string): void {
    const [transfer = '', length, from] = text.slice(0, 100).split(' ', 3)
    let whole = this.#arriving.get(transfer)
    if (!whole) {
      whole = new Uint8Array(Number(length))
      this.#arriving.set(transfer, whole)
    }
    const base64 = text.slice(text.lastIndexOf(' ') + 1)
    Buffer.from(whole.buffer).write(base64, Number(from), 'base64')
  }
}

const asBase64 = (bytes: Uint8Array) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length).toString('base64')
