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
import { MarkedBlocksExtension } from './marked-blocks.ts'
import { useJournalKitEditor } from './schema.ts'

/** What can be done with the block beside the handle, or with all selected blocks when it is one of them. */
export function DragHandleMenu() {
  const editor = useJournalKitEditor()
  const { drag_handle: names } = useDictionary()
  return (
    <DropdownMenuContent
      container={usePortalElement()}
      side="right"
      align="start"
      sideOffset={8}
      className={editorMenuSize}
      // The handle goes with its block. One writes on, or takes the deletion back.
      finalFocus={() => editor.domElement}
    >
      <TargetMarks />
      <RemoveBlockItem>{names.delete_menuitem}</RemoveBlockItem>
      <BlockColorsMenuItem />
      <TableRowHeaderItem>{names.header_row_menuitem}</TableRowHeaderItem>
      <TableColumnHeaderItem>{names.header_column_menuitem}</TableColumnHeaderItem>
    </DropdownMenuContent>
  )
}

/** Lives only while the menu is open. */
function TargetMarks() {
  const editor = useJournalKitEditor()
  const { store } = useExtension(MarkedBlocksExtension)
  const blockId = useExtensionState(SideMenuExtension, { selector: (menu) => menu?.block.id })
  useEffect(() => {
    if (!blockId) return
    const selected = editor.getSelection()?.blocks.map(({ id }) => id) ?? []
    store.setState(selected.includes(blockId) ? selected : [blockId])
    return () => store.setState([])
  }, [editor, store, blockId])
  return null
}
