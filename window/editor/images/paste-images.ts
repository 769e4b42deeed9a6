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
  const containsOnlyFiles = data.types.every((format) => format === 'Files')
  if (!containsImage && !containsOnlyFiles) return false
  if (sources.length === 0) {
    const unsupportedMessage = 'This clipboard does not include a supported JPEG, PNG, or WebP image.'
    showProblem(containsImage ? unsupportedMessage : UNSUPPORTED_IMAGE_MESSAGE)
    return true
  }
  void insertPastedImages(editor, sources)
    .catch(() => sources.length) // not even the image blocks could be inserted
    .then((failedCount) => {
      const missingCount = types.length - sources.length + failedCount
      if (missingCount > 0) showProblem(describeMissingImages(missingCount, types))
    })
  return true
}

/**
 * Says how many of the pasted images are missing. Photos from a phone often have different formats, and not all formats
 * are supported. Among many photos, the user wouldn't notice that some are missing.
 */
function describeMissingImages(missingCount: number, types: string[]): string {
  const noun = types.every(isImageType) ? 'images' : 'files'
  const subject = types.length === 1 ? 'This image' : `${missingCount} of ${types.length} ${noun}`
  return `${subject} could not be pasted. Use a JPEG, PNG, or WebP image up to 25 MB.`
}

/**
 * Whether the data contains images that were copied from an entry. BlockNote pastes such images itself, with their
 * stored URLs.
 */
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
  const imageUrls = [...new Set([...body.querySelectorAll('img')].map((image) => image.getAttribute('src') ?? ''))]
  // Spreadsheets copy their cells as text and also as an image. Only the text is wanted.
  const containsOnlyText = imageUrls.length === 0 && body.textContent.trim() !== ''
  if (containsOnlyText) return { containsImage: false, sources: [], types: [] }

  const files = [...data.items].map((item) => item.getAsFile()).filter((file) => file !== null)
  const fileTypes = files.map(({ type }) => type)
  const containsImage = fileTypes.some(isImageType) || imageUrls.length > 0
  const fileSources = extractFileImages(files)
  if (fileSources.length > 0) return { containsImage, sources: fileSources, types: fileTypes }
  const urlTypes = imageUrls.map(() => 'image/*')
  return { containsImage, sources: extractHtmlDataUrlImages(imageUrls), types: urlTypes }
}

const isImageType = (type: string) => /^image\//i.test(type)

function extractFileImages(files: File[]): ImageSource[] {
  const sources: ImageSource[] = []
  for (const file of files) {
    const mimeType = normalizeImageMimeType(file.type)
    if (mimeType) sources.push({ kind: 'file', file, mimeType })
  }
  return sources
}

function extractHtmlDataUrlImages(imageUrls: string[]): ImageSource[] {
  const sources: ImageSource[] = []
  for (const url of imageUrls) {
    const [, type = '', parameters = ''] = /^data:(image\/[^;,]*)([^,]*),/i.exec(url) ?? []
    const mimeType = normalizeImageMimeType(type)
    const isBase64 = parameters.toLowerCase().split(';').includes('base64')
    if (mimeType && isBase64) sources.push({ kind: 'data-url', dataUrl: url, mimeType })
  }
  return sources
}

function normalizeImageMimeType(type: string): SupportedImageMimeType | null {
  const aliases: Record<string, string> = { 'image/jpg': 'image/jpeg', 'image/x-png': 'image/png' }
  const lowerCaseType = type.toLowerCase()
  const mimeType = aliases[lowerCaseType] ?? lowerCaseType
  return isSupportedImageMimeType(mimeType) ? mimeType : null
}

/**
 * Inserts the blocks of all images at once, and then uploads one image after the other. If one fails, the others are
 * still uploaded. Returns how many have failed.
 */
async function insertPastedImages(editor: JournalBlockNoteEditor, sources: ImageSource[]): Promise<number> {
  const files = sources.map(tryToImageFile).filter((file) => file !== null)
  let failedCount = sources.length - files.length
  if (files.length === 0) return failedCount
  const blocks = files.map(({ name }) => ({ type: 'image', props: { name } }) as const)
  const { ids, isReplacement } = insertTextlessBlocks(editor, blocks)
  usePendingImages.setState(({ blockIds }) => ({ blockIds: [...blockIds, ...ids] }))
  for (const [index, file] of files.entries()) {
    const hasReplacedParagraph = isReplacement && index === 0
    const isSuccessful = await uploadPastedImage(editor, file, ids[index] ?? '', hasReplacedParagraph)
    if (!isSuccessful) failedCount += 1
  }
  return failedCount
}

/**
 * Uploads one image into its block. If that fails, removes the block and returns false. It is no failure if the user has
 * removed the block during the upload.
 */
async function uploadPastedImage(
  editor: JournalBlockNoteEditor,
  file: File,
  blockId: string,
  hasReplacedParagraph: boolean,
): Promise<boolean> {
  try {
    await uploadIntoBlock(editor, blockId, file)
    return true
  } catch {
    const wasRemovedByUser = !editor.getBlock(blockId)
    if (wasRemovedByUser) return true
    removeFailedImage(editor, blockId, hasReplacedParagraph)
    return false
  } finally {
    usePendingImages.setState(({ blockIds }) => ({ blockIds: blockIds.filter((id) => id !== blockId) }))
  }
}

/**
 * Removes the block of an image that could not be uploaded. If the block had replaced an empty paragraph, the paragraph
 * returns. Blocks that are nested in the image block are kept.
 */
function removeFailedImage(editor: JournalBlockNoteEditor, blockId: string, hasReplacedParagraph: boolean): void {
  editor.transact((transaction) => {
    transaction.setMeta('addToHistory', false)
    if (hasReplacedParagraph) editor.updateBlock(blockId, { type: 'paragraph', props: {}, content: [] })
    else editor.replaceBlocks([blockId], editor.getBlock(blockId)?.children ?? [])
  })
}

function tryToImageFile(source: ImageSource, index: number): File | null {
  try {
    return toImageFile(source, index)
  } catch {
    return null
  }
}

function toImageFile(source: ImageSource, index: number): File {
  const { mimeType } = source
  if (source.kind === 'data-url') return decodeDataUrl(source.dataUrl, pastedImageFileName(mimeType, index), mimeType)
  const { file } = source
  if (file.name && file.type === mimeType) return file
  const name = file.name || pastedImageFileName(mimeType, index)
  return new File([file], name, { type: mimeType, lastModified: file.lastModified || Date.now() })
}

function pastedImageFileName(mimeType: SupportedImageMimeType, index: number): string {
  return `pasted-image-${Date.now()}-${index + 1}.${extensionForImageMimeType(mimeType)}`
}

function decodeDataUrl(dataUrl: string, fileName: string, mimeType: string): File {
  const base64 = dataUrl.slice(dataUrl.indexOf(',') + 1).replace(/\s/g, '')
  if (countBase64Bytes(base64) > MAX_ATTACHMENT_SOURCE_BYTES) throw new Error('The pasted image is larger than 25 MB')
  const bytes = Uint8Array.from(atob(base64), (character) => character.charCodeAt(0))
  const file = new File([bytes], fileName, { type: mimeType })
  bytes.fill(0)
  return file
}

function countBase64Bytes(base64: string): number {
  let paddingLength = 0
  if (base64.endsWith('==')) paddingLength = 2
  else if (base64.endsWith('=')) paddingLength = 1
  return Math.floor((base64.length * 3) / 4) - paddingLength
}
