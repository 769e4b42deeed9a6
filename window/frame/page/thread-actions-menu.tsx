import { Pencil, Trash2 } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { ThreadDetail } from '#shared/threads.ts'
import { useDeleteThread, useUpdateThread } from '../../data/threads.ts'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../ui/dropdown-menu.tsx'
import { DeletionDialog } from './deletion-dialog.tsx'
import { PageActionsMenu } from './page-actions-menu.tsx'
import { RenameDialog } from './rename-dialog.tsx'

type Thread = Pick<ThreadDetail, 'id' | 'name'>

interface ThreadActionsMenuProps {
  thread: Thread
  /** Menu items that the current page adds to this menu. */
  menuItems?: ReactNode
  onDeleted: () => void
}

export function ThreadActionsMenu({ thread, menuItems, onDeleted }: ThreadActionsMenuProps) {
  const [shownDialog, setShownDialog] = useState<'rename' | 'delete'>()
  const closeDialog = () => setShownDialog(undefined)
  // The menu owns this mutation, and not the dialog. This way, `onDeleted` is called even if the user closes the dialog
  // before the thread is deleted.
  const deletion = useDeleteThread()
  const renaming = useUpdateThread()

  const showRenameDialog = () => {
    if (renaming.isError) renaming.reset() // remove the error of an earlier attempt
    setShownDialog('rename')
  }
  const showDeletionDialog = () => {
    if (deletion.isError) deletion.reset()
    setShownDialog('delete')
  }
  const renameThread = (name: string) => renaming.mutate({ id: thread.id, name }, { onSuccess: closeDialog })
  const deleteThread = () => {
    const onSuccess = () => {
      closeDialog()
      onDeleted()
    }
    deletion.mutate({ id: thread.id }, { onSuccess })
  }

  return (
    <>
      <PageActionsMenu label="More thread actions">
        <DropdownMenuItem onClick={showRenameDialog}>
          <Pencil /> Rename
        </DropdownMenuItem>
        {menuItems}
        <DropdownMenuSeparator />
        <DropdownMenuItem variant="destructive" onClick={showDeletionDialog}>
          <Trash2 /> Delete thread
        </DropdownMenuItem>
      </PageActionsMenu>
      <RenameDialog
        isOpen={shownDialog === 'rename'}
        onClose={closeDialog}
        itemKind="thread"
        name={thread.name}
        canBeNameless
        renaming={renaming}
        onRename={renameThread}
      />
      <DeletionDialog
        isOpen={shownDialog === 'delete'}
        onClose={closeDialog}
        title="Delete thread"
        description="This action cannot be undone. This will permanently delete the thread and remove its data from our servers."
        failure="Couldn't delete this thread. Nothing was changed."
        deletion={deletion}
        onDelete={deleteThread}
      />
    </>
  )
}
