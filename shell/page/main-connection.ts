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
 * The page's end of the connection to the main process. The application's bridge uses `ipc`, and the shell's own script
 * uses the rest.
 */
export interface MainConnection {
  ipc: PageIpc
  /** Sends a message to the shell's code in the main process, in order with the page's requests. */
  sendToShell(name: string, ...args: unknown[]): void
  onShellMessage(name: string, listener: Listener): void
  /** The main process calls this with the text of each message. */
  receive(text: string): void
}

export function connectToMain(write: (text: string) => void): MainConnection {
  // Keep these functions, because the page's scripts may replace them later.
  const { stringify, parse } = JSON
  const { fetch } = globalThis
  const pendingRequests = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const listeners = new Map<string, Set<Listener>>()
  const shellListeners = new Map<string, Set<Listener>>()
  let lastId = 0

  const sendMessage = (kind: Kind, id: number, channel: string, args: unknown[]): void | Promise<void> => {
    const { values, extracted } = extractNonJson(args)
    const writeMessage = (placeholders: Placeholder[]) =>
      write(stringify([kind, id, channel, values, placeholders] satisfies Message))
    if (extracted.every(isInline)) writeMessage(extracted.map(toInlinePlaceholder))
    else return uploadBytes(write, extracted).then(writeMessage)
  }

  const addListener = (map: Map<string, Set<Listener>>, channel: string, listener: Listener) => {
    const registration: Listener = (...args) => listener(...args) // the same listener can be registered twice
    const set = map.get(channel) ?? new Set()
    map.set(channel, set.add(registration))
    return () => {
      set.delete(registration)
    }
  }

  const callListeners = (map: Map<string, Set<Listener>>, channel: string, args: unknown[]) => {
    for (const listener of [...(map.get(channel) ?? [])]) {
      try {
        listener(...args)
      } catch (error) {
        reportError(error) // the other listeners are still called
      }
    }
  }

  const deliver = ([kind, id, channel, values]: Message) => {
    if (kind === 'notice') return callListeners(listeners, channel, values)
    if (kind === 'shell') return callListeners(shellListeners, channel, values)
    const request = pendingRequests.get(id)
    pendingRequests.delete(id)
    if (kind === 'result') request?.resolve(values[0])
    else request?.reject(new Error(String(values[0])))
  }

  return {
    ipc: {
      request: (channel, ...args) =>
        new Promise((resolve, reject) => {
          const id = ++lastId
          const sent = sendMessage('request', id, channel, args)
          pendingRequests.set(id, { resolve, reject })
          sent?.catch((error) => {
            pendingRequests.delete(id)
            reject(error)
          })
        }),
      send: (channel, ...args) => void sendMessage('send', 0, channel, args),
      on: (channel, listener) => addListener(listeners, channel, listener),
    },
    sendToShell: (name, ...args) => void sendMessage('shell', 0, name, args),
    onShellMessage: (name, listener) => void addListener(shellListeners, name, listener),
    receive(text) {
      const message: Message = parse(text)
      const [, id, , values, placeholders] = message
      const downloads = placeholders.filter(({ transfer }) => transfer !== undefined)
      for (const { path, base64, transfer } of placeholders) {
        if (transfer === undefined)
          restoreValue(values, path, base64 === undefined ? undefined : Uint8Array.fromBase64(base64))
      }
      if (downloads.length === 0) return deliver(message)
      Promise.all(
        downloads.map(async (download) => restoreValue(values, download.path, await downloadBytes(fetch, download))),
      ).then(
        () => deliver(message),
        () => deliver(['error', id, '', ['The answer did not arrive whole'], []]),
      )
    },
  }
}

const isInline = ({ bytes }: ExtractedValue) => !bytes || bytes.length <= MAX_INLINE_BYTES

const toInlinePlaceholder = ({ path, bytes }: ExtractedValue): Placeholder =>
  bytes ? { path, base64: bytes.toBase64() } : { path }

/**
 * Sends large bytes in slices, before the message to which they belong. Between two slices, the page can draw and
 * handle input.
 */
async function uploadBytes(write: (text: string) => void, extracted: ExtractedValue[]): Promise<Placeholder[]> {
  // Copy the bytes, because the caller may change them before they are sent.
  const copies = extracted.map((item) => (isInline(item) ? item : { ...item, bytes: item.bytes?.slice() }))
  const placeholders: Placeholder[] = []
  for (const item of copies) {
    const { path, bytes } = item
    if (!bytes || isInline(item)) {
      placeholders.push(toInlinePlaceholder(item))
      continue
    }
    const transfer = crypto.randomUUID()
    for (let from = 0; from < bytes.length; from += SLICE_BYTES) {
      const slice = bytes.subarray(from, from + SLICE_BYTES).toBase64()
      write(`${transfer} ${bytes.length} ${from} ${slice}`)
      await scheduler.postTask(() => {})
    }
    placeholders.push({ path, transfer, length: bytes.length })
  }
  return placeholders
}

/** Fetches the large bytes of an answer from their one-time address. */
async function downloadBytes(
  fetch: typeof globalThis.fetch,
  { transfer, length = 0 }: Placeholder,
): Promise<Uint8Array> {
  const bytes = new Uint8Array(length)
  const slices = Array.from({ length: Math.ceil(length / SLICE_BYTES) }, async (_, index) => {
    const response = await fetch(`${transfer}/${index}`)
    if (!response.ok) throw new Error(`Status ${response.status}`)
    bytes.set(new Uint8Array(await response.arrayBuffer()), index * SLICE_BYTES)
  })
  await Promise.all(slices)
  return bytes
}
