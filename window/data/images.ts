/**
 * Loads decrypted images for all screens except the editor. Each image is in memory only once, and only while a
 * component shows it. A few images are read at a time, and those that are no longer visible when their turn comes are
 * skipped.
 */

import { useEffect, useState } from 'react'
import { onSyncEnded } from './sync-cycles.ts'

/** Lists use `small` images, because hundreds of images in full size would fill the browser's memory. */
export type ImageSize = 'small' | 'whole'

export type ImageState =
  | { status: 'loading'; source?: undefined }
  | { status: 'available'; source: string }
  | { status: 'unavailable'; source?: undefined }

const THUMBNAIL_WIDTH_PX = 480
const MAX_PARALLEL_READS = 3

const LOADING: ImageState = { status: 'loading' }
const UNAVAILABLE: ImageState = { status: 'unavailable' }

/**
 * Loads an image. The status stays `loading` while there is no id. If `revision` changes, an unavailable image is read
 * again: call it with another number when a sync may have downloaded the image.
 */
export function useImage(id: string | undefined, size: ImageSize, revision = 0): ImageState {
  const [seen, setSeen] = useState<{ id: string; state: ImageState }>()
  useEffect(() => {
    if (!id) return
    const unsubscribe = subscribeToImage({ id, size, revision }, (state) => setSeen({ id, state }))
    return () => {
      unsubscribe()
      setSeen(undefined) // this URL is revoked soon, and the image gets another one when it is loaded again
    }
  }, [id, size, revision])
  return seen && seen.id === id ? seen.state : LOADING
}

/** Loads several images in full size. The results have the same order as the ids. */
export function useImages(ids: string[]): ImageState[] {
  const [seen, setSeen] = useState<Record<string, ImageState>>({})
  const list = ids.join()
  useEffect(() => {
    const unsubscribeFunctions = list.split(',').map((id) => {
      return (
        id &&
        subscribeToImage({ id, size: 'whole', revision: 0 }, (state) => setSeen((old) => ({ ...old, [id]: state })))
      )
    })
    return () => {
      for (const unsubscribe of unsubscribeFunctions) if (unsubscribe) unsubscribe()
      setSeen({})
    }
  }, [list])
  return ids.map((id) => seen[id] ?? LOADING)
}

interface ImageRequest {
  id: string
  size: ImageSize
  revision: number
}

interface CachedImage extends ImageRequest {
  state: ImageState
  listeners: Set<(state: ImageState) => void>
}

const cachedImages = new Map<string, CachedImage>()
const readQueue: CachedImage[] = []
let activeReadCount = 0
let stopListening: (() => void) | undefined

/**
 * Reads unavailable images again after a sync, which may have downloaded them. Components keep showing them as
 * unavailable until the result is there.
 */
function readUnavailableImagesAgain(): void {
  for (const image of cachedImages.values()) {
    if (image.state !== UNAVAILABLE) continue
    image.state = LOADING // so that the next sync doesn't add it to the queue a second time
    readQueue.push(image)
  }
  startQueuedReads()
}

/**
 * Calls `show` with the image now and whenever its status changes. Returns a function that ends this. An image that no
 * component shows any more is removed from memory.
 */
function subscribeToImage({ id, size, revision }: ImageRequest, show: (state: ImageState) => void): () => void {
  const key = `${size} ${id}`
  let image = cachedImages.get(key)
  if (!image || (image.state === UNAVAILABLE && image.revision !== revision)) {
    image = { id, size, revision, state: LOADING, listeners: image?.listeners ?? new Set() }
    cachedImages.set(key, image)
    readQueue.push(image)
  }
  const { listeners } = image
  listeners.add(show)
  stopListening ??= onSyncEnded(readUnavailableImagesAgain)
  show(image.state)
  startQueuedReads()

  return () => {
    listeners.delete(show)
    // Check this only after React has finished. It unsubscribes and subscribes again when it renders a component anew.
    queueMicrotask(() => {
      const latest = cachedImages.get(key)
      if (listeners.size > 0 || latest?.listeners !== listeners) return
      cachedImages.delete(key)
      if (cachedImages.size === 0) {
        stopListening?.()
        stopListening = undefined
      }
      if (latest.state.source) URL.revokeObjectURL(latest.state.source)
    })
  }
}

function startQueuedReads(): void {
  while (activeReadCount < MAX_PARALLEL_READS) {
    const image = readQueue.shift()
    if (!image) return
    if (image.listeners.size === 0) continue
    activeReadCount += 1
    void readImage(image).then((state) => {
      activeReadCount -= 1
      publishImage(image, state)
      startQueuedReads()
    })
  }
}

function publishImage(image: CachedImage, state: ImageState): void {
  if (image.listeners.size === 0) {
    if (state.source) URL.revokeObjectURL(state.source)
    return
  }
  image.state = state
  for (const show of image.listeners) show(state)
}

/**
 * Reads an image, and tries a second time if that fails. On a busy machine, images were seen to fail that could be read
 * a moment later.
 */
async function readImage(request: ImageRequest): Promise<ImageState> {
  try {
    return await tryToReadImage(request).catch(() => tryToReadImage(request))
  } catch {
    return UNAVAILABLE
  }
}

async function tryToReadImage({ id, size }: ImageRequest): Promise<ImageState> {
  const image = await window.attachments.readImage(id)
  if (image.status !== 'available') return UNAVAILABLE
  // The blob is a copy, so the decrypted bytes can be wiped.
  const original = new Blob([image.bytes as Uint8Array<ArrayBuffer>], { type: image.mimeType })
  image.bytes.fill(0)
  return {
    status: 'available',
    source: URL.createObjectURL(size === 'whole' ? original : await createThumbnail(original)),
  }
}

async function createThumbnail(original: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(original, { resizeWidth: THUMBNAIL_WIDTH_PX, resizeQuality: 'medium' })
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height)
  canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(bitmap)
  return canvas.convertToBlob({ type: original.type, quality: 0.85 })
}
