import {
  ATTACHMENT_URL_PREFIX,
  extensionForImageMimeType,
  isSupportedImageMimeType,
  MAX_ATTACHMENT_SOURCE_BYTES,
  type SupportedImageMimeType,
} from '#shared/attachments.ts'
import { placeTextlessBlocks } from '../corrections/textless-blocks.ts'
import type { JournalKitEditor } from '../schema.ts'
import { NO_SUPPORTED_IMAGE, uploadIntoBlock, useAwaitedImages } from './upload.ts'

type ImageSource =
  | { kind: 'file'; file: File; mimeType: SupportedImageMimeType }
  | { kind: 'data-url'; dataUrl: string; mimeType: SupportedImageMimeType }

/**
 * Puts pasted or dropped images into the text, where the cursor is. Answers whether it took care of them; everything
 * else is left to the editor kit. Only images that are there as such can be taken: none is fetched from an address.
 */
export function takeImages(editor: JournalKitEditor, data: DataTransfer, showProblem: (text: string) => void): boolean {
  if (isInternalEditorCopy(data)) return false
  const { containsImage, sources, all } = extractClipboardImages(data)
  if (!containsImage && data.types.some((format) => format !== 'Files')) return false
  if (!containsImage) {
    showProblem(NO_SUPPORTED_IMAGE)
    return true
  }
  if (sources.length === 0) {
    showProblem('This clipboard does not include a supported JPEG, PNG, or WebP image.')
    return true
  }
  // Photos from a phone are often of several kinds, and nobody counts ten of them.
  void insertPastedImages(editor, sources)
    .catch(() => sources.length) // not even their places could be made
    .then((refused) => {
      const missing = all.length - sources.length + refused
      const what = all.every(isImageType) ? 'images' : 'files'
      const which = all.length === 1 ? 'This image' : `${missing} of ${all.length} ${what}`
      if (missing > 0) showProblem(`${which} could not be pasted. Use a JPEG, PNG, or WebP image up to 25 MB.`)
    })
  return true
}

/** A copy from an entry keeps its image blocks with the addresses they carry. */
function isInternalEditorCopy(data: DataTransfer): boolean {
  return ['blocknote/html', 'text/html'].some((format) => data.getData(format).includes(ATTACHMENT_URL_PREFIX))
}

interface ClipboardImages {
  containsImage: boolean
  sources: ImageSource[]
  /** The type of each file or picture, also of those that can't be taken. */
  all: string[]
}

function extractClipboardImages(data: DataTransfer): ClipboardImages {
  // A document of its own, in which nothing is loaded and no script runs.
  const { body } = new DOMParser().parseFromString(data.getData('text/html'), 'text/html')
  const addresses = [...body.querySelectorAll('img')].map((image) => image.getAttribute('src') ?? '')
  // Spreadsheets put a picture of the copied text beside it.
  if (addresses.length === 0 && body.textContent.trim() !== '') return { containsImage: false, sources: [], all: [] }

  const files = [...data.items].flatMap((item) => (item.kind === 'file' ? (item.getAsFile() ?? []) : []))
  const types = files.map(({ type }) => type)
  const sources = files.flatMap((file): ImageSource[] => {
    const mimeType = normalizeImageMimeType(file.type)
    return mimeType ? [{ kind: 'file', file, mimeType }] : []
  })
  if (sources.length > 0) return { containsImage: true, sources, all: types }

  const pictures = [...new Set(addresses)]
  return {
    containsImage: types.some(isImageType) || pictures.length > 0,
    sources: pictures.flatMap(readDataUrl),
    all: pictures.map(() => 'image/*'),
  }
}

const isImageType = (type: string) => /^image\//i.test(type)

function readDataUrl(dataUrl: string): ImageSource[] {
  const [, type = '', parameters = ''] = /^data:(image\/[^;,]*)([^,]*),/i.exec(dataUrl) ?? []
  const mimeType = normalizeImageMimeType(type)
  const isBase64 = parameters.toLowerCase().split(';').includes('base64')
  return mimeType && isBase64 ? [{ kind: 'data-url', dataUrl, mimeType }] : []
}

function normalizeImageMimeType(type: string): SupportedImageMimeType | null {
  const aliases: Record<string, string> = { 'image/jpg': 'image/jpeg', 'image/x-png': 'image/png' }
  const name = type.toLowerCase()
  const normal = aliases[name] ?? name
  return isSupportedImageMimeType(normal) ? normal : null
}

/**
 * All images get their places at once, then one after the other is brought into the journal. One that is refused keeps no
 * others out. Answers how many were.
 */
async function insertPastedImages(editor: JournalKitEditor, sources: ImageSource[]): Promise<number> {
  const files = sources.flatMap((source, index) => {
    try {
      return toImageFile(source, index)
    } catch {
      return []
    }
  })
  let refused = sources.length - files.length
  if (files.length === 0) return refused
  const blocks = files.map(({ name }) => ({ type: 'image', props: { name } }) as const)
  const { ids, isReplacement } = placeTextlessBlocks(editor, blocks)
  useAwaitedImages.setState(({ blockIds }) => ({ blockIds: [...blockIds, ...ids] }))
  for (const [index, file] of files.entries()) {
    const id = ids[index] ?? ''
    try {
      await uploadIntoBlock(editor, id, file)
    } catch {
      if (!editor.getBlock(id)) continue // somebody has taken it out meanwhile
      refused += 1
      takeBack(editor, id, isReplacement && index === 0)
    } finally {
      useAwaitedImages.setState(({ blockIds }) => ({ blockIds: blockIds.filter((other) => other !== id) }))
    }
  }
  return refused
}

/** An empty paragraph, where the image stands in place of one, and what is nested in it stay. */
function takeBack(editor: JournalKitEditor, id: string, isReplacement: boolean): void {
  editor.transact((step) => {
    step.setMeta('addToHistory', false)
    if (isReplacement) editor.updateBlock(id, { type: 'paragraph', props: {}, content: [] })
    else editor.replaceBlocks([id], editor.getBlock(id)?.children ?? [])
  })
}

function toImageFile(source: ImageSource, index: number): File {
  const { mimeType: type } = source
  const newName = `pasted-image-${Date.now()}-${index + 1}.${extensionForImageMimeType(type)}`
  if (source.kind === 'data-url') return decode(source.dataUrl, newName, type)
  const { file } = source
  if (file.name && file.type === type) return file
  return new File([file], file.name || newName, { type, lastModified: file.lastModified || Date.now() })
}

function decode(dataUrl: string, name: string, type: string): File {
  const text = dataUrl.slice(dataUrl.indexOf(',') + 1).replace(/\s/g, '')
  const padding = text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0
  if (Math.floor((text.length * 3) / 4) - padding > MAX_ATTACHMENT_SOURCE_BYTES)
    throw new Error('The pasted image is larger than 25 MB')
  const bytes = Uint8Array.from(atob(text), (character) => character.charCodeAt(0))
  const file = new File([bytes], name, { type })
  bytes.fill(0)
  return file
}
