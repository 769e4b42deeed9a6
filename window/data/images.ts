/**
 * Decrypted pictures, for every view but the editor. Each is in memory once, and only while something shows it. A month of
 * photos or a thread of hundreds is read a few at a time, and what has gone out of view before its turn is not read at all.
 */

import { useEffect, useState } from 'react'
import { onSyncEnded } from './sync-cycles.ts'

/** Lists show small copies: hundreds of whole pictures are more than the browser holds in memory. */
export type ImageSize = 'small' | 'whole'

export type Picture =
  | { status: 'loading'; source?: undefined }
  | { status: 'available'; source: string }
  | { status: 'unavailable'; source?: undefined }

const SMALL_WIDTH = 480
const READS_AT_ONCE = 3

const LOADING: Picture = { status: 'loading' }
const UNAVAILABLE: Picture = { status: 'unavailable' }

/**
 * Loading as long as there is no id. In another `edition` a picture that was unavailable is read once more: sync may have
 * brought it since.
 */
export function useImage(id: string | undefined, size: ImageSize, edition = 0): Picture {
  const [seen, setSeen] = useState<{ id: string; picture: Picture }>()
  useEffect(() => {
    if (!id) return
    const release = holdPicture({ id, size, edition }, (picture) => setSeen({ id, picture }))
    return () => {
      release()
      setSeen(undefined) // asked for again, the picture has another address
    }
  }, [id, size, edition])
  return seen && seen.id === id ? seen.picture : LOADING
}

/** Several whole pictures, in the order of their ids. */
export function useImages(ids: string[]): Picture[] {
  const [seen, setSeen] = useState<Record<string, Picture>>({})
  const list = ids.join()
  useEffect(() => {
    const releases = list.split(',').map((id) => {
      return (
        id && holdPicture({ id, size: 'whole', edition: 0 }, (picture) => setSeen((old) => ({ ...old, [id]: picture })))
      )
    })
    return () => {
      for (const release of releases) if (release) release()
      setSeen({})
    }
  }, [list])
  return ids.map((id) => seen[id] ?? LOADING)
}

interface Wish {
  id: string
  size: ImageSize
  edition: number
}

interface HeldPicture extends Wish {
  picture: Picture
  holders: Set<(picture: Picture) => void>
}

const held = new Map<string, HeldPicture>()
const waiting: HeldPicture[] = []
let reading = 0
let stopListening: (() => void) | undefined

/** What views show of them stays until there is an answer. */
function readMissingAgain(): void {
  for (const entry of held.values()) {
    if (entry.picture !== UNAVAILABLE) continue
    entry.picture = LOADING // another sync may end before its turn
    waiting.push(entry)
  }
  readWaiting()
}

/** Tells `show` of the picture until the returned function is called. */
function holdPicture({ id, size, edition }: Wish, show: (picture: Picture) => void): () => void {
  const key = `${size} ${id}`
  let entry = held.get(key)
  if (!entry || (entry.picture === UNAVAILABLE && entry.edition !== edition)) {
    entry = { id, size, edition, picture: LOADING, holders: entry?.holders ?? new Set() }
    held.set(key, entry)
    waiting.push(entry)
  }
  const { holders } = entry
  holders.add(show)
  stopListening ??= onSyncEnded(readMissingAgain)
  show(entry.picture)
  readWaiting()

  return () => {
    holders.delete(show)
    // A view that is only drawn anew holds the picture again before this runs.
    queueMicrotask(() => {
      const latest = held.get(key)
      if (holders.size > 0 || latest?.holders !== holders) return
      held.delete(key)
      if (held.size === 0) {
        stopListening?.()
        stopListening = undefined
      }
      if (latest.picture.source) URL.revokeObjectURL(latest.picture.source)
    })
  }
}

function readWaiting(): void {
  while (reading < READS_AT_ONCE) {
    const entry = waiting.shift()
    if (!entry) return
    if (entry.holders.size === 0) continue
    reading += 1
    void read(entry).then((picture) => {
      reading -= 1
      settle(entry, picture)
      readWaiting()
    })
  }
}

function settle(entry: HeldPicture, picture: Picture): void {
  if (entry.holders.size === 0) {
    if (picture.source) URL.revokeObjectURL(picture.source)
    return
  }
  entry.picture = picture
  for (const show of entry.holders) show(picture)
}

/** On a busy machine a picture was seen to fail that could be read a moment later, so each has a second chance. */
async function read(wish: Wish): Promise<Picture> {
  try {
    return await readOnce(wish).catch(() => readOnce(wish))
  } catch {
    return UNAVAILABLE
  }
}

async function readOnce({ id, size }: Wish): Promise<Picture> {
  const image = await window.attachments.readImage(id)
  if (image.status !== 'available') return UNAVAILABLE
  // The browser keeps a copy of its own.
  const whole = new Blob([image.bytes as Uint8Array<ArrayBuffer>], { type: image.mimeType })
  image.bytes.fill(0)
  return { status: 'available', source: URL.createObjectURL(size === 'whole' ? whole : await shrink(whole)) }
}

async function shrink(whole: Blob): Promise<Blob> {
  const picture = await createImageBitmap(whole, { resizeWidth: SMALL_WIDTH, resizeQuality: 'medium' })
  const canvas = new OffscreenCanvas(picture.width, picture.height)
  canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(picture)
  return canvas.convertToBlob({ type: whole.type, quality: 0.85 })
}
