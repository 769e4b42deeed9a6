import { BlockNoteSchema, createHeadingBlockSpec, defaultBlockSpecs } from '@blocknote/core'
import { useBlockNoteEditor } from '@blocknote/react'
import { textStyleSpecs } from './corrections/typed-styles.ts'
import { journalImageBlock } from './images/image-block.tsx'

const { codeBlock: _code, audio: _audio, file: _file, video: _video, ...kept } = defaultBlockSpecs

/** What a day can hold. */
export const journalEditorSchema = BlockNoteSchema.create({
  blockSpecs: {
    ...kept,
    heading: createHeadingBlockSpec({ levels: [1, 2, 3] }),
    checkListItem: withNamedBox(kept.checkListItem),
    image: journalImageBlock(),
  },
  styleSpecs: textStyleSpecs,
})

/** A screen reader says of a box in a list what it stands beside. */
function withNamedBox(spec: typeof kept.checkListItem): typeof spec {
  const render: typeof spec.implementation.render = function (...args) {
    const drawn = spec.implementation.render.apply(this, args)
    const box = drawn.dom.querySelector('input')
    if (drawn.contentDOM) {
      drawn.contentDOM.id = `item-${crypto.randomUUID()}`
      box?.setAttribute('aria-labelledby', drawn.contentDOM.id)
    }
    return drawn
  }
  return { ...spec, implementation: { ...spec.implementation, render } }
}

export type JournalKitEditor = typeof journalEditorSchema.BlockNoteEditor

/** The editor around a control. */
export function useJournalKitEditor(): JournalKitEditor {
  return useBlockNoteEditor(journalEditorSchema)
}
