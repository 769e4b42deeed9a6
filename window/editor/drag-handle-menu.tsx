import { SideMenuExtension } from '@blocknote/core/extensions'
import {
  RemoveBlockItem,
  TableColumnHeaderItem,
  TableRowHeaderItem,
  useDictionary,
  useExtension,
  useExtensionState,
  usePortalElement,
} from '@blocknote/react'
import { useEffect } from 'react'
import { DropdownMenuContent } from '../ui/dropdown-menu.tsx'
import { BlockColorsMenuItem } from './colors.tsx'
import { editorMenuSize } from './controls/menu.tsx'
import { HighlightedBlocksExtension } from './highlighted-blocks.ts'
import { useJournalBlockNoteEditor } from './schema.ts'

/**
 * The menu of actions for the block beside the drag handle. If this block is selected, the actions apply to all
 * selected blocks.
 */
export function DragHandleMenu() {
  const editor = useJournalBlockNoteEditor()
  const { drag_handle: names } = useDictionary()
  return (
    <DropdownMenuContent
      container={usePortalElement()}
      side="right"
      align="start"
      sideOffset={8}
      className={editorMenuSize}
      // Deleting a block also removes its handle, which had the focus. Focus the text instead, so that the user can
      // continue to type or undo the deletion.
      finalFocus={() => editor.domElement}
    >
      <TargetBlockHighlight />
      <RemoveBlockItem>{names.delete_menuitem}</RemoveBlockItem>
      <BlockColorsMenuItem />
      <TableRowHeaderItem>{names.header_row_menuitem}</TableRowHeaderItem>
      <TableColumnHeaderItem>{names.header_column_menuitem}</TableColumnHeaderItem>
    </DropdownMenuContent>
  )
}

/** Highlights the blocks to which the menu applies, as long as it is open. */
function TargetBlockHighlight() {
  const editor = useJournalBlockNoteEditor()
  const { store } = useExtension(HighlightedBlocksExtension)
  const blockId = useExtensionState(SideMenuExtension, { selector: (menu) => menu?.block.id })
  useEffect(() => {
    if (!blockId) return
    const selected = editor.getSelection()?.blocks.map(({ id }) => id) ?? []
    store.setState(selected.includes(blockId) ? selected : [blockId])
    return () => store.setState([])
  }, [editor, store, blockId])
  return null
}
