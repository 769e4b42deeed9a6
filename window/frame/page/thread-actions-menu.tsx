import { Pencil, Trash2 } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import type { ThreadDetail } from '#shared/threads.ts'
import { useDeleteThread, useUpdateThread } from '../../data/threads.ts'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../ui/dropdown-menu.tsx'
import { ActionsMenu } from './actions-menu.tsx'
import { DeletionDialog } from './deletion-dialog.tsx'
import { RenameDialog } from './rename-dialog.tsx'

type Thread = Pick<ThreadDetail, 'id' | 'name'>

interface ThreadActionsMenuProps {
  thread: Thread
  /** More menu items, which depend on the page. */
  menuItems?: ReactNode
  onDeleted: () => void
}

export function ThreadActionsMenu({ thread, menuItems, onDeleted }: ThreadActionsMenuProps) {
  const [dialog, setDialog] = useState<'rename' | 'delete'>()
  const close = () => setDialog(undefined)
  // The menu owns this mutation, and not the dialog. This way, `onDeleted` is called even if the user closes the dialog
  // before the thread is deleted.
  const deletion = useDeleteThread()
  const renaming = useUpdateThread()
  const open = (next: 'rename' | 'delete') => {
    const { isError, reset } = next === 'rename' ? renaming : deletion
    if (isError) reset()
    setDialog(next)
  }
  return (
    <>
      <ActionsMenu label="More thread actions">
        <DropdownMenuItem onClick={() => open('rename')}>
          <Pencil /> Rename
        </DropdownMenuItem>
        {menuItems}
        <DropdownMenuSeparator />
        <DropdownMenuItem variant="destructive" onClick={() => open('delete')}>
          <Trash2 /> Delete thread
        </DropdownMenuItem>
      </ActionsMenu>
      <RenameDialog
        isOpen={dialog === 'rename'}
        onClose={close}
        thing="thread"
        name={thread.name}
        canBeNameless
        renaming={renaming}
        onRename={(name) => renaming.mutate({ id: thread.id, name }, { onSuccess: close })}
      />
      <DeletionDialog
        isOpen={dialog === 'delete'}
        onClose={close}
        title="Delete thread"
        description="This action cannot be undone. This will permanently delete the thread and remove its data from our servers."
        failure="Couldn't delete this thread. Nothing was changed."
        deletion={deletion}
        onDelete={() =>
          deletion.mutate(
            { id: thread.id },
            {
              onSuccess: () => {
                close()
                onDeleted()
              },
            },
          )
        }
      />
    </>
  )
}
