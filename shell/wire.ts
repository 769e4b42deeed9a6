/**
 * What travels between a page and the main process: JSON text, with the bytes (which JSON can't carry) taken out and
 * sent beside it. This file runs on both sides.
 */

/** What the application's bridge script talks to the main process with. */
export interface PageIpc {
  request(channel: string, ...args: unknown[]): Promise<unknown>
  send(channel: string, ...args: unknown[]): void
  /** Answers a function that removes exactly this registration. */
  on(channel: string, listener: (...args: unknown[]) => void): () => void
}

/** [kind, id of the request or 0, channel or empty, arguments or the one answer, what belongs into them] */
export type Message = [kind: Kind, id: number, channel: string, values: unknown[], holes: Hole[]]

/**
 * From the page: "request", "send", and "shell" for what the shell's own script says.
 * To the page: "notice", "result", "error", and "shell" likewise.
 */
export type Kind = 'request' | 'send' | 'notice' | 'result' | 'error' | 'shell'

/** A place in the values where JSON left null: for bytes inside the text, for bytes that travel apart, or for `undefined`. */
export interface Hole {
  path: string[]
  base64?: string
  transfer?: string
  length?: number
}

/** Bytes up to this size travel inside the message's text. */
export const INLINE_BYTES = 32 * 1024

/** Larger ones are cut into slices of this size, so that neither side is held up by a long one. */
export const SLICE_BYTES = 512 * 1024

export interface TakenOut {
  path: string[]
  bytes: Uint8Array | undefined
}

/** Answers the values with null wherever bytes or an undefined list item stood, and what stood there. Changes nothing given. */
export function takeOut(values: unknown[]): { values: unknown[]; taken: TakenOut[] } {
  const taken: TakenOut[] = []
  const path: string[] = []

  const copy = (value: unknown): unknown => {
    if (typeof value !== 'object' || value === null) return value
    if (value instanceof Uint8Array) {
      taken.push({ path: [...path], bytes: value })
      return null
    }
    let changed: Record<string, unknown> | unknown[] | undefined
    for (const key of Object.keys(value)) {
      const item = (value as Record<string, unknown>)[key]
      path.push(key)
      let plain = copy(item)
      if (item === undefined && Array.isArray(value)) {
        taken.push({ path: [...path], bytes: undefined })
        plain = null
      }
      path.pop()
      if (plain === item) continue
      changed ??= Array.isArray(value) ? [...value] : { ...value }
      ;(changed as Record<string, unknown>)[key] = plain
    }
    return changed ?? value
  }

  return { values: copy(values) as unknown[], taken }
}

/** Undoes `takeOut` for one place. Follows only what the message itself brought, whoever wrote it. */
export function putBack(values: unknown[], path: string[], item: Uint8Array | undefined): void {
  let parent: unknown = values
  for (const [depth, key] of path.entries()) {
    if (typeof parent !== 'object' || parent === null || !Object.hasOwn(parent, key))
      throw new Error('Malformed message')
    if (depth === path.length - 1) (parent as Record<string, unknown>)[key] = item
    else parent = (parent as Record<string, unknown>)[key]
  }
}

/** A message box or popup menu that the shell's script draws over the page. */
export interface Question {
  kind: 'box' | 'menu'
  message?: string
  detail?: string
  buttons: string[]
  defaultButton: number
  /** Index that Escape answers; -1 for a menu. */
  cancelButton: number
}
