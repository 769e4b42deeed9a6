import { Pencil, Trash2 } from 'lucide-react'
import { type FormEvent, type ReactElement, type ReactNode, useState } from 'react'
import type { ThreadDetail } from '#shared/threads.ts'
import { useDeleteThread, useUpdateThread } from '../../data/threads.ts'
import { Button } from '../../ui/button.tsx'
import {
  Dialog,
  DialogClose,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '../../ui/dialog.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../ui/dropdown-menu.tsx'
import { Input } from '../../ui/input.tsx'
import { DeletionDialog } from './deletion-dialog.tsx'

type Thread = Pick<ThreadDetail, 'id' | 'name'>

interface ThreadActionsMenuProps {
  thread: Thread
  /** What the page adds. */
  menuItems?: ReactNode
  onDeleted: () => void
  trigger: ReactElement
  contentClassName?: string
}

export function ThreadActionsMenu({ thread, menuItems, onDeleted, trigger, contentClassName }: ThreadActionsMenuProps) {
  const [dialog, setDialog] = useState<'rename' | 'delete'>()
  const close = () => setDialog(undefined)
  // Outlasts its dialog: closed in the middle of the deletion, the page of the thread has to go all the same.
  const deletion = useDeleteThread()
  return (
    <>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>{trigger}</DropdownMenuTrigger>
        <DropdownMenuContent align="end" sideOffset={6} className={contentClassName}>
          <DropdownMenuItem onClick={() => setDialog('rename')}>
            <Pencil /> Rename
          </DropdownMenuItem>
          {menuItems}
          <DropdownMenuSeparator />
          <DropdownMenuItem
            variant="destructive"
            onClick={() => {
              if (deletion.isError) deletion.reset()
              setDialog('delete')
            }}
          >
            <Trash2 /> Delete thread
          </DropdownMenuItem>
        </DropdownMenuContent>
      </DropdownMenu>
      <Dialog open={dialog === 'rename'} onOpenChange={close}>
        <DialogContent>
          <RenameThread thread={thread} onDone={close} />
        </DialogContent>
      </Dialog>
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

/** Drawn anew each time its dialog opens, and so begins with the thread's name. */
function RenameThread({ thread, onDone }: { thread: Thread; onDone: () => void }) {
  const [name, setName] = useState(thread.name ?? '')
  const update = useUpdateThread()

  const save = (event: FormEvent) => {
    event.preventDefault()
    const written = name.trim()
    if (written === (thread.name ?? '').trim()) onDone()
    else if (!update.isPending) update.mutate({ id: thread.id, name: written }, { onSuccess: onDone })
  }

  return (
    <form onSubmit={save} className="contents">
      <DialogHeader>
        <DialogTitle>Rename thread</DialogTitle>
        <DialogDescription>Give this thread a new name.</DialogDescription>
      </DialogHeader>
      <Input
        aria-label="Thread name"
        placeholder="Thread name"
        value={name}
        onChange={(event) => setName(event.target.value)}
      />
      <DialogFooter>
        <DialogClose asChild>
          <Button variant="ghost">Cancel</Button>
        </DialogClose>
        <Button type="submit" disabled={update.isPending}>
          {update.isPending ? 'Saving...' : 'Save'}
        </Button>
      </DialogFooter>
    </form>
  )
}
