import { getNodeById } from '@blocknote/core'
import { create } from 'zustand'
import { MAX_ATTACHMENT_SOURCE_BYTES } from '#shared/attachments.ts'
import type { JournalBlockNoteEditor } from '../schema.ts'

export const UNSUPPORTED_IMAGE_MESSAGE = 'Use a JPEG, PNG, or WebP image.'

/**
 * Ids of the blocks whose pasted images aren't uploaded yet. Uploading many images takes a while, so this state is
 * global and survives when the user leaves the day and comes back.
 */
export const usePendingImages = create<{ blockIds: string[] }>(() => ({ blockIds: [] }))

/** Uploads an image file and shows the image in the given block, unless the block has been removed in the meantime. */
export async function uploadIntoBlock(editor: JournalBlockNoteEditor, blockId: string, file: File): Promise<void> {
  if (!editor.uploadFile) throw new Error('Image uploads are unavailable')
  if (file.size > MAX_ATTACHMENT_SOURCE_BYTES) throw new Error('The image is larger than 25 MB')
  const { props } = (await editor.uploadFile(file, blockId)) as { props: Record<string, unknown> }
  editor.transact((transaction) => {
    const block = getNodeById(blockId, transaction.doc)
    if (!block) return
    const imagePosition = block.posBeforeNode + 1
    for (const [name, value] of Object.entries(props)) transaction.setNodeAttribute(imagePosition, name, value)
    // A single undo should remove an added image. The history already contains the image's block, so keep the upload
    // out of the history. If the image replaces another one, keep the upload in the history, so that undo restores the
    // earlier image.
    const isReplacement = Boolean(block.node.firstChild?.attrs.url)
    if (!isReplacement) transaction.setMeta('addToHistory', false)
  })
}
