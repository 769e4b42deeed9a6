import { BlockNoteSchema } from '@blocknote/core'
import { useBlockNoteEditor } from '@blocknote/react'
import { entryBlockSpecs } from '#shared/editor/block-schema.ts'
import { journalImageBlock } from './images/image-block.tsx'

export const journalEditorSchema = BlockNoteSchema.create({
  blockSpecs: { ...entryBlockSpecs, image: journalImageBlock() },
})

export type JournalKitEditor = typeof journalEditorSchema.BlockNoteEditor

/** The editor around a control. */
export function useJournalKitEditor(): JournalKitEditor {
  return useBlockNoteEditor(journalEditorSchema)
}
