import { parseAttachmentUrl } from '#shared/attachments.ts'

const IMAGE_READ_ATTEMPTS = 12
const IMAGE_READ_RETRY_MS = 1000

/** BlockNote always expects a URL. This empty one stands for an image that can't be shown. */
export const IMAGE_UNAVAILABLE_PLACEHOLDER = 'data:,'

/** The decrypted images of one editor. Each is read once and stays in memory until the editor is closed. */
export interface ImageSources {
  /** Turns the URL that is stored in an image block into one that the browser can display. */
  resolve: (url: string) => Promise<string>
  /** Call this before resolving images. Returns a function that removes all of them from memory. */
  open: () => () => void
}

export function createImageSources(): ImageSources {
  const sources = new Map<string, Promise<string>>()
  const objectUrls = new Set<string>()
  let lifetime = new AbortController()

  function loadAndCacheImage(id: string): Promise<string> {
    const source = loadImage(id, lifetime.signal)
    sources.set(id, source)
    // Forget failed attempts, so that the next call tries again.
    const forget = () => {
      if (sources.get(id) === source) sources.delete(id)
    }
    source.then((url) => {
      if (url === IMAGE_UNAVAILABLE_PLACEHOLDER) forget()
    }, forget)
    return source
  }

  async function loadImage(id: string, signal: AbortSignal): Promise<string> {
    for (let attempt = 1; !signal.aborted; attempt++) {
      const image = await window.attachments.readImage(id)
      if (image.status === 'available') {
        const url = signal.aborted ? IMAGE_UNAVAILABLE_PLACEHOLDER : createObjectUrl(image.bytes, image.mimeType)
        image.bytes.fill(0)
        return url
      }
      // Sync may still be downloading the file, so try again.
      if (attempt === IMAGE_READ_ATTEMPTS) break
      await new Promise((resolve) => setTimeout(resolve, IMAGE_READ_RETRY_MS))
    }
    return IMAGE_UNAVAILABLE_PLACEHOLDER
  }

  /** Returns a URL for the image. The browser copies the bytes, so the caller can erase them. */
  function createObjectUrl(bytes: Uint8Array, mimeType: string): string {
    const url = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type: mimeType }))
    objectUrls.add(url)
    return url
  }

  return {
    async resolve(url) {
      const id = parseAttachmentUrl(url)
      if (!id) return IMAGE_UNAVAILABLE_PLACEHOLDER
      return sources.get(id) ?? loadAndCacheImage(id)
    },

    open() {
      // React may unmount a component and mount it again, as it always does in development. Unmounting has aborted the
      // old controller, so create a new one.
      if (lifetime.signal.aborted) lifetime = new AbortController()
      return () => {
        lifetime.abort()
        for (const url of objectUrls) URL.revokeObjectURL(url)
        objectUrls.clear()
        sources.clear()
      }
    },
  }
}
