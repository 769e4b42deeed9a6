import type { FloatingUIOptions } from '@blocknote/react'
import { flip, limitShift, offset, shift } from '@floating-ui/react'
import { NodeSelection } from '@tiptap/pm/state'
import type { JournalBlockNoteEditor } from '../schema.ts'

/**
 * Positions the toolbar and the panel of a selected image beside the image. If there is no room, because the image is
 * higher than the window, they may cover it. Selected text is never covered.
 */
export function createToolbarPositionOptions(editor: JournalBlockNoteEditor): Partial<FloatingUIOptions> {
  const limiter = limitShift({ mainAxis: false })
  const shiftIntoWindow = shift(() => {
    const isImageSelected = editor.prosemirrorState.selection instanceof NodeSelection
    return { crossAxis: isImageSelected, padding: 8, limiter }
  })
  return { useFloatingOptions: { middleware: [offset(10), flip(), shiftIntoWindow] } }
}
