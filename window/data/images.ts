/**
 * Loads decrypted images for all screens except the editor. Each image is in memory only once, and only while a
 * component shows it. Only a few images are read at the same time. An image that is no longer shown when its turn comes
 * is skipped.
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
 * Loads an image. The status stays `loading` while there is no id. To read an unavailable image again, change
 * `revision`, for example after a sync that may have downloaded the image.
 */
export function useImage(id: string | undefined, size: ImageSize, revision = 0): ImageState {
  const [latest, setLatest] = useState<{ id: string; state: ImageState }>()
  useEffect(() => {
    if (!id) return
    const unsubscribe = subscribeToImage({ id, size, revision }, (state) => setLatest({ id, state }))
    return () => {
      unsubscribe()
      setLatest(undefined) // its URL may be revoked now
    }
  }, [id, size, revision])
  return latest && latest.id === id ? latest.state : LOADING
}

/** Loads several images in full size. The results have the same order as the ids. */
export function useImages(ids: string[]): ImageState[] {
  const [states, setStates] = useState<Record<string, ImageState>>({})
  const joinedIds = ids.join() // a text, because `ids` is a new array after each render
  useEffect(() => {
    const idList = joinedIds.split(',').filter((id) => id !== '')
    const unsubscribeFunctions = idList.map((id) =>
      subscribeToImage({ id, size: 'whole', revision: 0 }, (state) => setStates((old) => ({ ...old, [id]: state }))),
    )
    return () => {
      for (const unsubscribe of unsubscribeFunctions) unsubscribe()
      setStates({})
    }
  }, [joinedIds])
  return ids.map((id) => states[id] ?? LOADING)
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
 * Calls the listener with the image's state, now and after each change. Returns a function that removes the listener.
 * An image without listeners is removed from memory.
 */
function subscribeToImage(request: ImageRequest, listener: (state: ImageState) => void): () => void {
  const key = `${request.size} ${request.id}`
  const image = getOrRequestImage(key, request)
  const { listeners } = image
  listeners.add(listener)
  stopListening ??= onSyncEnded(readUnavailableImagesAgain)
  listener(image.state)
  startQueuedReads()

  return () => {
    listeners.delete(listener)
    // Wait a moment: React may remove a listener and add it again at once, and the image should stay in memory then.
    queueMicrotask(() => removeImageIfUnused(key))
  }
}

function getOrRequestImage(key: string, request: ImageRequest): CachedImage {
  const cached = cachedImages.get(key)
  const mustReadAgain = cached?.state === UNAVAILABLE && cached.revision !== request.revision
  if (cached && !mustReadAgain) return cached
  const image: CachedImage = { ...request, state: LOADING, listeners: cached?.listeners ?? new Set() }
  cachedImages.set(key, image)
  readQueue.push(image)
  return image
}

function removeImageIfUnused(key: string): void {
  const image = cachedImages.get(key)
  if (!image || image.listeners.size > 0) return
  cachedImages.delete(key)
  if (image.state.source) URL.revokeObjectURL(image.state.source)
  if (cachedImages.size === 0) {
    stopListening?.()
    stopListening = undefined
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

/** Passes the result of a read to all listeners. If there are none left, the image is removed from memory. */
function publishImage(image: CachedImage, state: ImageState): void {
  if (image.listeners.size === 0) {
    if (state.source) URL.revokeObjectURL(state.source)
    return
  }
  image.state = state
  for (const listener of image.listeners) listener(state)
}

/**
 * Reads an image, and tries a second time if that fails. On a busy machine, the first attempt sometimes fails although
 * the image can be read a moment later.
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
  const original = new Blob([image.bytes as Uint8Array<ArrayBuffer>], { type: image.mimeType })
  image.bytes.fill(0) // the blob is a copy, so the decrypted bytes aren't needed any more
  const blob = size === 'whole' ? original : await createThumbnail(original)
  return { status: 'available', source: URL.createObjectURL(blob) }
}

async function createThumbnail(original: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(original, { resizeWidth: THUMBNAIL_WIDTH_PX, resizeQuality: 'medium' })
  const canvas = new OffscreenCanvas(bitmap.width, bitmap.height)
  canvas.getContext('bitmaprenderer')?.transferFromImageBitmap(bitmap)
  return canvas.convertToBlob({ type: original.type, quality: 0.85 })
}
