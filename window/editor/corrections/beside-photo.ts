import type { FloatingUIOptions } from '@blocknote/react'
import { flip, limitShift, offset, shift } from '@floating-ui/react'
import { NodeSelection } from '@tiptap/pm/state'
import type { JournalKitEditor } from '../schema.ts'

/**
 * The buttons and the panel of a selected photo stand beside it, and on it where there is no room: it can be higher than the
 * window. Selected words are never covered.
 */
export function besidePhoto(editor: JournalKitEditor): Partial<FloatingUIOptions> {
  const limiter = limitShift({ mainAxis: false })
  const isOnBlock = () => editor.prosemirrorState.selection instanceof NodeSelection
  return {
    useFloatingOptions: {
      middleware: [offset(10), flip(), shift(() => ({ crossAxis: isOnBlock(), padding: 8, limiter }))],
    },
  }
}
