/// <reference lib="es2026.typedarrays" />
import {
  type ExtractedValue,
  extractNonJson,
  type Kind,
  MAX_INLINE_BYTES,
  type Message,
  type PageIpc,
  type Placeholder,
  restoreValue,
  SLICE_BYTES,
} from '../messages.ts'

type Listener = (...args: unknown[]) => void

/**
 * The page's end of the connection to the main process. The application's own script only gets `ipc`. The other
 * functions are for the shell's script, which handles dialogs, shortcuts and spelling.
 */
export interface MainConnection {
  ipc: PageIpc
  /**
   * Sends a message to the shell's code in the main process. These messages and the page's requests arrive in the order
   * in which they were sent.
   */
  sendToShell(name: string, ...args: unknown[]): void
  onShellMessage(name: string, listener: Listener): void
  /** The main process calls this with the text of each message. */
  receive(text: string): void
}

// Keep these functions, because the page's scripts may replace them later.
const { stringify, parse } = JSON
const { fetch } = globalThis

export function connectToMain(write: Write): MainConnection {
  const noticeListeners = new ListenerMap()
  const shellListeners = new ListenerMap()
  const pendingRequests = new Map<number, PendingRequest>()
  let lastId = 0

  const request = (channel: string, ...args: unknown[]) =>
    new Promise<unknown>((resolve, reject) => {
      lastId += 1
      const id = lastId
      const upload = sendMessage(write, 'request', id, channel, args)
      pendingRequests.set(id, { resolve, reject })
      upload?.catch((error) => {
        pendingRequests.delete(id)
        reject(error)
      })
    })

  const handleMessage = ([kind, id, channel, values]: Message) => {
    if (kind === 'notice') return noticeListeners.call(channel, values)
    if (kind === 'shell') return shellListeners.call(channel, values)
    const pendingRequest = pendingRequests.get(id)
    pendingRequests.delete(id)
    if (kind === 'result') pendingRequest?.resolve(values[0])
    else pendingRequest?.reject(new Error(String(values[0])))
  }

  return {
    ipc: {
      request,
      send: (channel, ...args) => void sendMessage(write, 'send', 0, channel, args),
      on: (channel, listener) => noticeListeners.add(channel, listener),
    },
    sendToShell: (name, ...args) => void sendMessage(write, 'shell', 0, name, args),
    onShellMessage: (name, listener) => void shellListeners.add(name, listener),
    receive(text) {
      const message: Message = parse(text)
      const [, id, , values, placeholders] = message
      const download = restoreBytes(values, placeholders)
      if (!download) return handleMessage(message)
      download.then(
        () => handleMessage(message),
        () => handleMessage(['error', id, '', ['The answer did not arrive whole'], []]),
      )
    },
  }
}

interface PendingRequest {
  resolve(value: unknown): void
  reject(error: Error): void
}

class ListenerMap {
  readonly #listeners = new Map<string, Set<Listener>>()

  /** Returns a function that removes the listener. */
  add(channel: string, listener: Listener): () => void {
    const registration: Listener = (...args) => listener(...args) // the same listener can be registered twice
    const channelListeners = this.#listeners.get(channel) ?? new Set()
    this.#listeners.set(channel, channelListeners.add(registration))
    return () => {
      channelListeners.delete(registration)
    }
  }

  call(channel: string, args: unknown[]): void {
    for (const listener of [...(this.#listeners.get(channel) ?? [])]) {
      try {
        listener(...args)
      } catch (error) {
        reportError(error) // the other listeners are still called
      }
    }
  }
}

/** Sends a text to the main process. */
type Write = (text: string) => void

/** Returns a promise if large data has to be sent before the message. */
function sendMessage(write: Write, kind: Kind, id: number, channel: string, args: unknown[]): void | Promise<void> {
  const { values, extracted } = extractNonJson(args)
  const writeMessage = (placeholders: Placeholder[]) =>
    write(stringify([kind, id, channel, values, placeholders] satisfies Message))
  const hasLargeBytes = extracted.some(({ bytes }) => isLarge(bytes))
  if (hasLargeBytes) return uploadLargeBytes(write, extracted).then(writeMessage)
  writeMessage(extracted.map(createInlinePlaceholder))
}

const isLarge = (bytes: Uint8Array | undefined) => bytes !== undefined && bytes.length > MAX_INLINE_BYTES

const createInlinePlaceholder = ({ path, bytes }: ExtractedValue): Placeholder =>
  bytes ? { path, base64: bytes.toBase64() } : { path }

/**
 * Sends the large byte arrays of a message, and returns all placeholders for the message. Send the message itself
 * afterwards.
 */
async function uploadLargeBytes(write: Write, extracted: ExtractedValue[]): Promise<Placeholder[]> {
  // Copy the bytes, because the caller may change them before they are sent.
  const copies = extracted.map(({ path, bytes }) => ({ path, bytes: bytes?.slice() }))
  const placeholders: Placeholder[] = []
  for (const { path, bytes } of copies) {
    if (bytes && isLarge(bytes)) {
      placeholders.push({ path, transfer: await uploadInSlices(write, bytes), length: bytes.length })
    } else {
      placeholders.push(createInlinePlaceholder({ path, bytes }))
    }
  }
  return placeholders
}

/** Returns the id under which the bytes were sent. */
async function uploadInSlices(write: Write, bytes: Uint8Array): Promise<string> {
  const transfer = crypto.randomUUID()
  for (let offset = 0; offset < bytes.length; offset += SLICE_BYTES) {
    const slice = bytes.subarray(offset, offset + SLICE_BYTES).toBase64()
    write(`${transfer} ${bytes.length} ${offset} ${slice}`)
    await scheduler.postTask(() => {}) // lets the page draw and handle input
  }
  return transfer
}

/**
 * Restores the values of a received message that JSON can't represent, such as bytes. Returns a promise if large data
 * has to be fetched first.
 */
function restoreBytes(values: unknown[], placeholders: Placeholder[]): Promise<unknown> | undefined {
  const downloads: Promise<void>[] = []
  for (const placeholder of placeholders) {
    const { path, base64, transfer } = placeholder
    const mustBeDownloaded = transfer !== undefined
    if (mustBeDownloaded) {
      downloads.push(downloadBytes(placeholder).then((bytes) => restoreValue(values, path, bytes)))
    } else {
      restoreValue(values, path, base64 === undefined ? undefined : Uint8Array.fromBase64(base64))
    }
  }
  return downloads.length > 0 ? Promise.all(downloads) : undefined
}

/** Fetches a large byte array of a response from its one-time URL. */
async function downloadBytes({ transfer, length = 0 }: Placeholder): Promise<Uint8Array> {
  const bytes = new Uint8Array(length)
  const slices = Array.from({ length: Math.ceil(length / SLICE_BYTES) }, async (_, index) => {
    const response = await fetch(`${transfer}/${index}`)
    if (!response.ok) throw new Error(`Status ${response.status}`)
    bytes.set(new Uint8Array(await response.arrayBuffer()), index * SLICE_BYTES)
  })
  await Promise.all(slices)
  return bytes
}
