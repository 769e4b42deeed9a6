import { useCallback, useRef, useState } from 'react'
import { useEntryChats } from '../data/entry-chats.ts'
import { Alert, AlertDescription } from '../ui/alert.tsx'
import {
  AlertDialog,
  AlertDialogClose,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogTitle,
} from '../ui/alert-dialog.tsx'
import { Button } from '../ui/button.tsx'

export type EntryAction = 'mark-finished' | 'edit-entry' | 'delete-entry'

const texts: Record<EntryAction, Record<'title' | 'description' | 'confirm' | 'pending' | 'failure', string>> = {
  'mark-finished': {
    title: 'Finish entry?',
    description: 'You won’t be able to edit this entry anymore. Orvale will analyze it to generate insights.',
    confirm: 'Finish entry',
    pending: 'Finishing entry...',
    failure: "Couldn't finish this entry. Please try again.",
  },
  'edit-entry': {
    title: 'Edit this finished entry?',
    description: 'This will unlock the entry so you can edit it again. Existing insights will be cleared.',
    confirm: 'Edit entry',
    pending: 'Switching to draft...',
    failure: "Couldn't reopen this entry. Nothing was changed.",
  },
  'delete-entry': {
    title: 'Delete entry?',
    description: 'This entry will be permanently deleted. This action cannot be undone.',
    confirm: 'Delete entry',
    pending: 'Deleting...',
    failure: "Couldn't delete this entry. Nothing was changed.",
  },
}

const DELETE_WITH_CHATS_DESCRIPTION =
  'This entry and the chats beside it will be permanently deleted. This action cannot be undone.'

/**
 * A dialog that asks for confirmation, runs the action and shows an error if it fails. `focusEditor` is called after an
 * entry was reopened, to put the cursor into the text: the user wants to edit it.
 */
export function useEntryActionDialog(
  entryId: string | undefined,
  run: (action: EntryAction) => Promise<void>,
  focusEditor: () => void,
) {
  const [action, setAction] = useState<EntryAction | null>(null)
  const [isPending, setPending] = useState(false)
  const [hasFailed, setFailed] = useState(false)
  const wasReopened = useRef(false)

  const openActionDialog = useCallback((requestedAction: EntryAction) => {
    wasReopened.current = false
    setFailed(false)
    setAction(requestedAction)
  }, [])
  const confirm = async () => {
    if (!action || isPending) return
    setFailed(false)
    setPending(true)
    try {
      await run(action)
      wasReopened.current = action === 'edit-entry'
      setAction(null)
    } catch {
      setFailed(true)
    } finally {
      setPending(false)
    }
  }

  const dialog = (
    <EntryActionDialog
      entryId={entryId}
      action={action}
      isPending={isPending}
      hasFailed={hasFailed}
      onConfirm={() => void confirm()}
      onClose={() => isPending || setAction(null)}
      finalFocus={() => {
        if (wasReopened.current) focusEditor()
        return !wasReopened.current
      }}
    />
  )
  return { openActionDialog, isPending, dialog }
}

interface EntryActionDialogProps {
  entryId: string | undefined
  action: EntryAction | null
  isPending: boolean
  hasFailed: boolean
  onConfirm: () => void
  onClose: () => void
  /** Returns whether the focus goes back to the element that had it before. */
  finalFocus: () => boolean
}

function EntryActionDialog(props: EntryActionDialogProps) {
  const { entryId, action, isPending, hasFailed, onConfirm, onClose, finalFocus } = props
  const shownAction = useRef<EntryAction>('mark-finished') // keeps the texts while the dialog fades out
  if (action) shownAction.current = action
  const text = texts[shownAction.current]
  const isDeletion = shownAction.current === 'delete-entry'
  const { data: chats = [] } = useEntryChats(isDeletion ? entryId : undefined)
  const hasChats = isDeletion && chats.length > 0

  return (
    <AlertDialog open={action !== null} onOpenChange={(open) => open || onClose()}>
      <AlertDialogContent finalFocus={finalFocus}>
        <AlertDialogTitle>{text.title}</AlertDialogTitle>
        <AlertDialogDescription>{hasChats ? DELETE_WITH_CHATS_DESCRIPTION : text.description}</AlertDialogDescription>
        {hasFailed && (
          <Alert variant="destructive" className="mt-4">
            <AlertDescription>{text.failure}</AlertDescription>
          </Alert>
        )}
        <AlertDialogFooter>
          <AlertDialogClose asChild>
            <Button variant="ghost" disabled={isPending}>
              Cancel
            </Button>
          </AlertDialogClose>
          <Button variant={isDeletion ? 'destructive' : 'default'} disabled={isPending} onClick={onConfirm}>
            {isPending ? text.pending : text.confirm}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
