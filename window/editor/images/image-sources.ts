import { parseAttachmentUrl } from '#shared/attachments.ts'

const IMAGE_READ_ATTEMPTS = 12
const IMAGE_READ_RETRY_MS = 1000

/** Stands for an image that can't be shown, since the editor kit knows nothing but addresses. */
export const UNAVAILABLE = 'data:,'

/** The decrypted images of one editor. They stay in memory, each once, until the editor goes. */
interface ImageSources {
  /** What to show for the address that an image block carries. */
  resolve: (url: string) => Promise<string>
  /** Keeps images until the returned function is called, which lets all of them go. */
  open: () => () => void
}

export function createImageSources(): ImageSources {
  const sources = new Map<string, Promise<string>>()
  const inMemory = new Set<string>()
  let life = new AbortController()

  async function read(id: string, { signal }: AbortController): Promise<string> {
    for (let attempt = 1; !signal.aborted; attempt++) {
      const image = await window.attachments.readImage(id)
      if (image.status === 'available') {
        const source = signal.aborted ? UNAVAILABLE : createSource(image.bytes, image.mimeType)
        image.bytes.fill(0)
        return source
      }
      // Sync may still be bringing the file.
      if (attempt === IMAGE_READ_ATTEMPTS) break
      await new Promise((resolve) => setTimeout(resolve, IMAGE_READ_RETRY_MS))
    }
    return UNAVAILABLE
  }

  function readOnce(id: string): Promise<string> {
    const source = read(id, life)
    sources.set(id, source)
    // What could not be shown is tried again the next time.
    const forget = () => sources.get(id) === source && sources.delete(id)
    source.then((found) => found === UNAVAILABLE && forget(), forget)
    return source
  }

  /** The browser keeps a copy of its own. */
  function createSource(bytes: Uint8Array, type: string): string {
    const source = URL.createObjectURL(new Blob([bytes as Uint8Array<ArrayBuffer>], { type }))
    inMemory.add(source)
    return source
  }

  return {
    async resolve(url) {
      const id = parseAttachmentUrl(url)
      return id ? (sources.get(id) ?? readOnce(id)) : UNAVAILABLE
    },

    open() {
      // React can take a view down and put the same one up again, as it always does in development.
      if (life.signal.aborted) life = new AbortController()
      return () => {
        life.abort()
        for (const source of inMemory) URL.revokeObjectURL(source)
        inMemory.clear()
        sources.clear()
      }
    },
  }
}
