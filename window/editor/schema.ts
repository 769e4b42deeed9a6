import { BlockNoteSchema, createHeadingBlockSpec, defaultBlockSpecs } from '@blocknote/core'
import { useBlockNoteEditor } from '@blocknote/react'
import { textStyleSpecs } from './corrections/typed-styles.ts'
import { journalImageBlock } from './images/image-block.tsx'

const { codeBlock: _code, audio: _audio, file: _file, video: _video, ...supportedBlockSpecs } = defaultBlockSpecs

export const journalEditorSchema = BlockNoteSchema.create({
  blockSpecs: {
    ...supportedBlockSpecs,
    heading: createHeadingBlockSpec({ levels: [1, 2, 3] }),
    checkListItem: withLabelledCheckbox(supportedBlockSpecs.checkListItem),
    image: journalImageBlock(),
  },
  styleSpecs: textStyleSpecs,
})

/** Labels the checkbox of a list item with the item's text, for screen readers. */
function withLabelledCheckbox(spec: typeof supportedBlockSpecs.checkListItem): typeof spec {
  const render: typeof spec.implementation.render = function (...args) {
    const rendered = spec.implementation.render.apply(this, args)
    const checkbox = rendered.dom.querySelector('input')
    if (rendered.contentDOM) {
      rendered.contentDOM.id = `item-${crypto.randomUUID()}`
      checkbox?.setAttribute('aria-labelledby', rendered.contentDOM.id)
    }
    return rendered
  }
  return { ...spec, implementation: { ...spec.implementation, render } }
}

export type JournalBlockNoteEditor = typeof journalEditorSchema.BlockNoteEditor

/** Returns the editor to which the calling component belongs. */
export function useJournalBlockNoteEditor(): JournalBlockNoteEditor {
  return useBlockNoteEditor(journalEditorSchema)
}
