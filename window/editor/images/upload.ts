import { MAX_ATTACHMENT_SOURCE_BYTES } from '#shared/attachments.ts'
import type { JournalKitEditor } from '../schema.ts'

/** Brings the file into the journal and shows it in its block, if that is still there by then. */
export async function uploadIntoBlock(editor: JournalKitEditor, blockId: string, file: File): Promise<void> {
  if (!editor.uploadFile) throw new Error('Image uploads are unavailable')
  if (file.size > MAX_ATTACHMENT_SOURCE_BYTES) throw new Error('The image is larger than 25 MB')
  const change = await editor.uploadFile(file, blockId)
  if (editor.getBlock(blockId)) changeUnrecorded(editor, () => editor.updateBlock(blockId, change as object))
}

/**
 * A change that undoing passes over. Placing an image is one step for the user, so undoing it takes the image out at
 * once and doesn't stop at its empty place.
 */
export function changeUnrecorded(editor: JournalKitEditor, change: () => void): void {
  editor.transact((step) => {
    step.setMeta('addToHistory', false)
    change()
  })
}
