import { getNodeById } from '@blocknote/core'
import { create } from 'zustand'
import { MAX_ATTACHMENT_SOURCE_BYTES } from '#shared/attachments.ts'
import type { JournalKitEditor } from '../schema.ts'

export const NO_SUPPORTED_IMAGE = 'Use a JPEG, PNG, or WebP image.'

/** Blocks whose pasted images are still to come. Many take a while, and whoever comes back to the day sees it, too. */
export const useAwaitedImages = create<{ blockIds: string[] }>(() => ({ blockIds: [] }))

/** Brings the file into the journal and shows it in its block, if that is still there by then. */
export async function uploadIntoBlock(editor: JournalKitEditor, blockId: string, file: File): Promise<void> {
  if (!editor.uploadFile) throw new Error('Image uploads are unavailable')
  if (file.size > MAX_ATTACHMENT_SOURCE_BYTES) throw new Error('The image is larger than 25 MB')
  const { props } = (await editor.uploadFile(file, blockId)) as { props: Record<string, unknown> }
  editor.transact((step) => {
    const place = getNodeById(blockId, step.doc)
    if (!place) return
    for (const [name, value] of Object.entries(props)) step.setNodeAttribute(place.posBeforeNode + 1, name, value)
    // Placing an image is one step for the user: undoing it takes the image out at once, not its file first. But undoing
    // the exchange of an image brings the earlier one back.
    if (!place.node.firstChild?.attrs.url) step.setMeta('addToHistory', false)
  })
}
