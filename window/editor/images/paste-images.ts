import {
  ATTACHMENT_URL_PREFIX,
  extensionForImageMimeType,
  isSupportedImageMimeType,
  MAX_ATTACHMENT_SOURCE_BYTES,
  type SupportedImageMimeType,
} from '#shared/attachments.ts'
import { insertTextlessBlocks } from '../corrections/textless-blocks.ts'
import type { JournalBlockNoteEditor } from '../schema.ts'
import { UNSUPPORTED_IMAGE_MESSAGE, uploadIntoBlock, usePendingImages } from './upload.ts'

type ImageSource =
  | { kind: 'file'; file: File; mimeType: SupportedImageMimeType }
  | { kind: 'data-url'; dataUrl: string; mimeType: SupportedImageMimeType }

/**
 * Inserts pasted or dropped images at the cursor. Returns whether it has handled the data; otherwise BlockNote has to.
 * Only image files and data URLs can be pasted, since nothing is downloaded from the web.
 */
export function pasteImages(
  editor: JournalBlockNoteEditor,
  data: DataTransfer,
  showProblem: (text: string) => void,
): boolean {
  if (isInternalEditorCopy(data)) return false
  const { containsImage, sources, types } = extractClipboardImages(data)
  if (!containsImage && data.types.some((format) => format !== 'Files')) return false
  if (!containsImage) {
    showProblem(UNSUPPORTED_IMAGE_MESSAGE)
    return true
  }
  if (sources.length === 0) {
    showProblem('This clipboard does not include a supported JPEG, PNG, or WebP image.')
    return true
  }
  // Say how many images are missing. Photos from a phone often have several formats, and nobody counts whether all ten
  // have arrived.
  void insertPastedImages(editor, sources)
    .catch(() => sources.length) // not even the image blocks could be inserted
    .then((failedCount) => {
      const missingCount = types.length - sources.length + failedCount
      const noun = types.every(isImageType) ? 'images' : 'files'
      const subject = types.length === 1 ? 'This image' : `${missingCount} of ${types.length} ${noun}`
      if (missingCount > 0) showProblem(`${subject} could not be pasted. Use a JPEG, PNG, or WebP image up to 25 MB.`)
    })
  return true
}

/** Whether the data was copied from an entry. BlockNote then pastes its image blocks with their stored URLs. */
function isInternalEditorCopy(data: DataTransfer): boolean {
  return ['blocknote/html', 'text/html'].some((format) => data.getData(format).includes(ATTACHMENT_URL_PREFIX))
}

interface ClipboardImages {
  containsImage: boolean
  sources: ImageSource[]
  /** The MIME type of each file or image, including those that can't be pasted. */
  types: string[]
}

function extractClipboardImages(data: DataTransfer): ClipboardImages {
  // `DOMParser` creates a separate document, which loads no files and runs no scripts.
  const { body } = new DOMParser().parseFromString(data.getData('text/html'), 'text/html')
  const urls = [...body.querySelectorAll('img')].map((image) => image.getAttribute('src') ?? '')
  // Spreadsheets copy their cells as text and also as a picture. Only the text is wanted.
  if (urls.length === 0 && body.textContent.trim() !== '') return { containsImage: false, sources: [], types: [] }

  const files = [...data.items].flatMap((item) => (item.kind === 'file' ? (item.getAsFile() ?? []) : []))
  const fileTypes = files.map(({ type }) => type)
  const sources = files.flatMap((file): ImageSource[] => {
    const mimeType = normalizeImageMimeType(file.type)
    return mimeType ? [{ kind: 'file', file, mimeType }] : []
  })
  if (sources.length > 0) return { containsImage: true, sources, types: fileTypes }

  const uniqueUrls = [...new Set(urls)]
  return {
    containsImage: fileTypes.some(isImageType) || uniqueUrls.length > 0,
    sources: uniqueUrls.flatMap(readDataUrl),
    types: uniqueUrls.map(() => 'image/*'),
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
  const normalized = aliases[name] ?? name
  return isSupportedImageMimeType(normalized) ? normalized : null
}

/**
 * Inserts the blocks of all images at once, and then uploads one image after the other. If one fails, the others are
 * still uploaded. Returns how many have failed.
 */
async function insertPastedImages(editor: JournalBlockNoteEditor, sources: ImageSource[]): Promise<number> {
  const files = sources.flatMap((source, index) => {
    try {
      return toImageFile(source, index)
    } catch {
      return []
    }
  })
  let failedCount = sources.length - files.length
  if (files.length === 0) return failedCount
  const blocks = files.map(({ name }) => ({ type: 'image', props: { name } }) as const)
  const { ids, isReplacement } = insertTextlessBlocks(editor, blocks)
  usePendingImages.setState(({ blockIds }) => ({ blockIds: [...blockIds, ...ids] }))
  for (const [index, file] of files.entries()) {
    const id = ids[index] ?? ''
    try {
      await uploadIntoBlock(editor, id, file)
    } catch {
      if (!editor.getBlock(id)) continue // the user has removed the block in the meantime
      failedCount += 1
      removeFailedImage(editor, id, isReplacement && index === 0)
    } finally {
      usePendingImages.setState(({ blockIds }) => ({ blockIds: blockIds.filter((other) => other !== id) }))
    }
  }
  return failedCount
}

/**
 * Removes the block of an image that could not be uploaded. If it had replaced an empty paragraph, the paragraph
 * returns. Blocks that are nested in it are kept.
 */
function removeFailedImage(editor: JournalBlockNoteEditor, id: string, isReplacement: boolean): void {
  editor.transact((transaction) => {
    transaction.setMeta('addToHistory', false)
    if (isReplacement) editor.updateBlock(id, { type: 'paragraph', props: {}, content: [] })
    else editor.replaceBlocks([id], editor.getBlock(id)?.children ?? [])
  })
}

function toImageFile(source: ImageSource, index: number): File {
  const { mimeType: type } = source
  const generatedName = `pasted-image-${Date.now()}-${index + 1}.${extensionForImageMimeType(type)}`
  if (source.kind === 'data-url') return decodeDataUrl(source.dataUrl, generatedName, type)
  const { file } = source
  if (file.name && file.type === type) return file
  return new File([file], file.name || generatedName, { type, lastModified: file.lastModified || Date.now() })
}

function decodeDataUrl(dataUrl: string, name: string, type: string): File {
  const text = dataUrl.slice(dataUrl.indexOf(',') + 1).replace(/\s/g, '')
  const padding = text.endsWith('==') ? 2 : text.endsWith('=') ? 1 : 0
  if (Math.floor((text.length * 3) / 4) - padding > MAX_ATTACHMENT_SOURCE_BYTES)
    throw new Error('The pasted image is larger than 25 MB')
  const bytes = Uint8Array.from(atob(text), (character) => character.charCodeAt(0))
  const file = new File([bytes], name, { type })
  bytes.fill(0)
  return file
}
