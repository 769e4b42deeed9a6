/*
 * Asks for confirmation before something is deleted, and shows whether the deletion is running or
 * has failed. It keeps no state: the caller opens it, starts the work in `onDelete` and reports
 * back through `deletion`. Success doesn't close it, so the caller has to.
 */
import { Alert, AlertDescription } from '../../ui/alert.tsx'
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

interface DeletionDialogProps {
  isOpen: boolean
  /**
   * Cancel stays enabled during a deletion. Closing only calls this and doesn't stop the deletion.
   */
  onClose: () => void
  title: string
  description: string
  /** Error message for a failed deletion. */
  failure: string
  /**
   * `isPending` disables the delete button, which prevents a second request, and `isError` shows
   * `failure` above the buttons.
   */
  deletion: { isPending: boolean; isError: boolean }
  onDelete: () => void
}

export function DeletionDialog({ isOpen, onClose, deletion, onDelete, ...texts }: DeletionDialogProps) {
  return (
    <Dialog open={isOpen} onOpenChange={onClose}>
      <DialogContent>
        <DialogHeader>
          <DialogTitle>{texts.title}</DialogTitle>
          <DialogDescription>{texts.description}</DialogDescription>
        </DialogHeader>
        {deletion.isError && (
          <Alert variant="destructive">
            <AlertDescription>{texts.failure}</AlertDescription>
          </Alert>
        )}
        <DialogFooter>
          <DialogClose asChild>
            <Button variant="ghost">Cancel</Button>
          </DialogClose>
          <Button variant="destructive" disabled={deletion.isPending} onClick={onDelete}>
            {deletion.isPending ? 'Deleting...' : 'Delete'}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}
