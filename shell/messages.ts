/**
 * The messages between a page and the main process. They are sent as JSON text. Bytes, which JSON can't represent, are
 * taken out of the values and sent separately. This file is used on both sides.
 */

/** The functions with which the application's own script in the page exchanges messages with the main process. */
export interface PageIpc {
  request(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  /** Adds a listener. Returns a function that removes it. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void
}

/**
 * A message as it is sent in JSON:
 *
 * - `id`: the number of the request, or 0 if the message doesn't belong to a request.
 * - `channel`: empty in responses.
 * - `values`: the arguments. In a response, the result or the error text is the only item.
 * - `placeholders`: one for each value that JSON can't represent.
 */
export type Message = [kind: Kind, id: number, channel: string, values: unknown[], placeholders: Placeholder[]]

/**
 * The purpose of a message:
 *
 * - From the page: "request" expects a response, and "send" doesn't.
 * - To the page: "result" and "error" are the response to a request, and "notice" expects no response.
 * - In both directions: "shell" is for messages between the shell's own script and the main process.
 */
export type Kind = 'request' | 'send' | 'notice' | 'result' | 'error' | 'shell'

/**
 * Describes a value that JSON can't represent. The message contains null in its place. The value is bytes if `base64`
 * or `transfer` is set, and `undefined` otherwise.
 */
export interface Placeholder {
  /** The path of the replaced value within the message's `values`, as a list of keys. */
  path: string[]
  /** The bytes, if they are sent inside the message. */
  base64?: string
  /**
   * If the bytes are sent separately: the id under which the page sends them, or the URL from which the page fetches
   * them.
   */
  transfer?: string
  /** How many bytes are sent separately. */
  length?: number
}

/** Byte arrays up to this size are sent inside the message. */
export const MAX_INLINE_BYTES = 32 * 1024

/**
 * Byte arrays above `MAX_INLINE_BYTES` are sent in slices of this size, so that a single slice doesn't block either
 * side for long.
 */
export const SLICE_BYTES = 512 * 1024

export interface ExtractedValue {
  path: string[]
  bytes: Uint8Array | undefined
}

/**
 * Takes out the values that JSON can't represent (bytes, and undefined items of arrays) and puts null in their place.
 * Returns the new values and what was taken out. The given values aren't changed.
 */
export function extractNonJson(values: unknown[]): { values: unknown[]; extracted: ExtractedValue[] } {
  const extracted: ExtractedValue[] = []
  const path: string[] = []

  const extract = (bytes: Uint8Array | undefined): null => {
    extracted.push({ path: [...path], bytes })
    return null
  }
  /**
   * Replaces everything in the value that JSON can't represent, such as bytes. Returns the value itself if there is
   * nothing to replace, and otherwise a changed copy.
   */
  const toJsonValue = (value: unknown): unknown => {
    if (typeof value !== 'object' || value === null) return value
    if (value instanceof Uint8Array) return extract(value)
    let copy: Record<string, unknown> | undefined
    for (const [key, item] of Object.entries(value)) {
      const isUndefinedItem = item === undefined && Array.isArray(value)
      path.push(key)
      const jsonItem = isUndefinedItem ? extract(undefined) : toJsonValue(item)
      path.pop()
      if (jsonItem === item) continue
      copy ??= (Array.isArray(value) ? [...value] : { ...value }) as Record<string, unknown>
      copy[key] = jsonItem
    }
    return copy ?? value
  }

  return { values: toJsonValue(values) as unknown[], extracted }
}

/**
 * Puts back one of the values that `extractNonJson` has replaced. The path may come from a malicious page, so it must
 * not lead through inherited properties.
 */
export function restoreValue(values: unknown[], path: string[], value: Uint8Array | undefined): void {
  let parent: unknown = values
  for (const [depth, key] of path.entries()) {
    if (!hasOwnKey(parent, key)) throw new Error('Malformed message')
    const isLastKey = depth === path.length - 1
    if (isLastKey) parent[key] = value
    else parent = parent[key]
  }
}

function hasOwnKey(value: unknown, key: string): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && Object.hasOwn(value, key)
}

/** A message box or popup menu that the shell's script draws over the page. */
export interface PageDialog {
  kind: 'box' | 'menu'
  message?: string
  detail?: string
  buttons: string[]
  defaultButton: number
  /**
   * Index of the button that counts as chosen when the user presses Escape. It is -1 for a menu, which has no such
   * button.
   */
  cancelButton: number
}
