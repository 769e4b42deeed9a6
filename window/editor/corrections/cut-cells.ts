import { CellSelection } from '@tiptap/pm/tables'
import type { JournalBlockNoteEditor } from '../schema.ts'

/**
 * Reverses a selection of table cells, so that the cursor is in its first cell after cutting. If the cells are pasted
 * again there, they return to their place instead of overwriting others.
 */
export function endSelectionAtFirstCell({ prosemirrorView: view, prosemirrorState }: JournalBlockNoteEditor): void {
  const { doc, selection, tr: transaction } = prosemirrorState
  if (!(selection instanceof CellSelection)) return
  const cellPositions = selection.ranges.map(({ $from: contentStart }) => contentStart.pos - 1)
  const firstCell = Math.min(...cellPositions)
  const lastCell = Math.max(...cellPositions)
  const reversedSelection = CellSelection.create(doc, lastCell, firstCell)
  view.dispatch(transaction.setSelection(reversedSelection))
}
