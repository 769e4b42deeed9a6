import { BlockNoteSchema, createHeadingBlockSpec, defaultBlockSpecs, defaultInlineContentSpecs } from '@blocknote/core'
import { useBlockNoteEditor } from '@blocknote/react'
import { textStyleSpecs } from '../../editor/corrections/typed-styles.ts'
import { reflectionMention } from './reflection-mention.tsx'

const { paragraph, bulletListItem, numberedListItem } = defaultBlockSpecs

/** What a message can hold. */
export const composerEditorSchema = BlockNoteSchema.create({
  blockSpecs: {
    paragraph,
    heading: createHeadingBlockSpec({ levels: [1, 2, 3], allowToggleHeadings: false }),
    bulletListItem,
    numberedListItem,
  },
  inlineContentSpecs: { ...defaultInlineContentSpecs, reflectionMention },
  styleSpecs: textStyleSpecs,
})

export type ComposerKitEditor = typeof composerEditorSchema.BlockNoteEditor

/** The editor around a control. */
export function useComposerKitEditor(): ComposerKitEditor {
  return useBlockNoteEditor(composerEditorSchema)
}
