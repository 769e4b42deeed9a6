import type { FloatingUIOptions } from '@blocknote/react'
import { flip, limitShift, offset, shift } from '@floating-ui/react'
import { NodeSelection } from '@tiptap/pm/state'
import type { JournalBlockNoteEditor } from '../schema.ts'

/**
 * Places the toolbar and the panel of a selected image above or below the image. If the image is higher than the
 * window, there is no room, and they cover a part of it. The toolbar of selected text never covers that text.
 */
export function createToolbarPositionOptions(editor: JournalBlockNoteEditor): Partial<FloatingUIOptions> {
  const limiter = limitShift({ mainAxis: false })
  const shiftIntoWindow = shift(() => {
    const isImageSelected = editor.prosemirrorState.selection instanceof NodeSelection
    return { crossAxis: isImageSelected, padding: 8, limiter }
  })
  return { useFloatingOptions: { middleware: [offset(10), flip(), shiftIntoWindow] } }
}
