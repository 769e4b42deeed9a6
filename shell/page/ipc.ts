/// <reference lib="es2026.typedarrays" />
import {
  type Hole,
  INLINE_BYTES,
  type Message,
  type PageIpc,
  putBack,
  SLICE_BYTES,
  type TakenOut,
  takeOut,
} from '../wire.ts'

type Listener = (...args: unknown[]) => void

/** The page's end of the line to the main process, for the application's bridge and for the shell's own script. */
export interface PageEnd {
  ipc: PageIpc
  /** Tells the shell something; the order with requests is kept. */
  tellShell(name: string, ...args: unknown[]): void
  onShell(name: string, listener: Listener): void
  /** Takes the texts that the main process sends. */
  receive(text: string): void
}

export function openLine(write: (text: string) => void): PageEnd {
  // The page's scripts run later and may replace these.
  const { stringify, parse } = JSON
  const { fetch } = globalThis
  const pending = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>()
  const listeners = new Map<string, Set<Listener>>()
  const shellListeners = new Map<string, Set<Listener>>()
  let lastId = 0

  const post = (kind: Message[0], id: number, channel: string, args: unknown[]): void | Promise<void> => {
    const { values, taken } = takeOut(args)
    const writeWith = (holes: Hole[]) => write(stringify([kind, id, channel, values, holes] satisfies Message))
    if (taken.every(travelsInside)) writeWith(taken.map(inside))
    else return sendApart(write, taken).then(writeWith)
  }

  const register = (map: Map<string, Set<Listener>>, channel: string, listener: Listener) => {
    const registration: Listener = (...args) => listener(...args) // one function may be registered twice
    const set = map.get(channel) ?? new Set()
    map.set(channel, set.add(registration))
    return () => {
      set.delete(registration)
    }
  }

  const call = (map: Map<string, Set<Listener>>, channel: string, args: unknown[]) => {
    for (const listener of [...(map.get(channel) ?? [])]) {
      try {
        listener(...args)
      } catch (error) {
        reportError(error) // the others still hear of it
      }
    }
  }

  const deliver = ([kind, id, channel, values]: Message) => {
    if (kind === 'notice') return call(listeners, channel, values)
    if (kind === 'shell') return call(shellListeners, channel, values)
    const request = pending.get(id)
    pending.delete(id)
    if (kind === 'result') request?.resolve(values[0])
    else request?.reject(new Error(String(values[0])))
  }

  return {
    ipc: {
      request: (channel, ...args) =>
        new Promise((resolve, reject) => {
          const id = ++lastId
          const sent = post('request', id, channel, args)
          pending.set(id, { resolve, reject })
          sent?.catch(reject)
        }),
      send: (channel, ...args) => void post('send', 0, channel, args),
      on: (channel, listener) => register(listeners, channel, listener),
    },
    tellShell: (name, ...args) => void post('shell', 0, name, args),
    onShell: (name, listener) => void register(shellListeners, name, listener),
    receive(text) {
      const message: Message = parse(text)
      const [, id, , values, holes] = message
      const apart = holes.filter((hole) => hole.transfer !== undefined)
      for (const hole of holes) {
        if (hole.transfer === undefined)
          putBack(values, hole.path, hole.base64 === undefined ? undefined : Uint8Array.fromBase64(hole.base64))
      }
      if (apart.length === 0) return deliver(message)
      Promise.all(apart.map(async (hole) => putBack(values, hole.path, await fetchApart(fetch, hole)))).then(
        () => deliver(message),
        () => deliver(['error', id, '', ['The answer did not arrive whole'], []]),
      )
    },
  }
}

const travelsInside = ({ bytes }: TakenOut) => !bytes || bytes.length <= INLINE_BYTES

const inside = ({ path, bytes }: TakenOut): Hole => (bytes ? { path, base64: bytes.toBase64() } : { path })

/** Sends large bytes ahead in slices, and lets the page draw and take input between them. */
async function sendApart(write: (text: string) => void, taken: TakenOut[]): Promise<Hole[]> {
  // The caller may go on to change its bytes.
  const own = taken.map((item) => (travelsInside(item) ? item : { ...item, bytes: item.bytes?.slice() }))
  const holes: Hole[] = []
  for (const item of own) {
    const { path, bytes } = item
    if (!bytes || travelsInside(item)) {
      holes.push(inside(item))
      continue
    }
    const transfer = crypto.randomUUID()
    for (let from = 0; from < bytes.length; from += SLICE_BYTES) {
      const slice = bytes.subarray(from, from + SLICE_BYTES).toBase64()
      write(`${transfer} ${bytes.length} ${from} ${slice}`)
      await scheduler.postTask(() => {})
    }
    holes.push({ path, transfer, length: bytes.length })
  }
  return holes
}

/** Fetches large bytes from the one-time addresses that the main process named. */
async function fetchApart(fetch: typeof globalThis.fetch, { transfer, length = 0 }: Hole): Promise<Uint8Array> {
  const whole = new Uint8Array(length)
  const slices = Array.from({ length: Math.ceil(length / SLICE_BYTES) }, async (_, index) => {
    const response = await fetch(`${transfer}/${index}`)
    if (!response.ok) throw new Error(`Status ${response.status}`)
    whole.set(new Uint8Array(await response.arrayBuffer()), index * SLICE_BYTES)
  })
  await Promise.all(slices)
  return whole
}
