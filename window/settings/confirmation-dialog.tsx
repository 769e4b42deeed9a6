/*
 * Renders a confirmation dialog that holds no state of its own. The caller decides through props
 * whether it is open or busy, and the buttons only call back. After a confirmation the caller must
 * therefore set the busy flag and close the dialog itself.
 */
import type { ReactNode } from 'react'
import {
  AlertDialog,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogTitle,
} from '../ui/alert-dialog.tsx'
import { Button, type ButtonVariant } from '../ui/button.tsx'

interface ConfirmationDialogProps {
  open: boolean
  title: string
  description: string
  action: string
  busyAction: string
  /**
   * Disables both buttons and replaces the label `action` with `busyAction`.
   */
  isBusy: boolean
  variant?: ButtonVariant
  onConfirm: () => void
  onClose: () => void
  /**
   * Extra content between the description and the buttons.
   */
  children?: ReactNode
}

/** Asks the user to confirm an action. The dialog can't be closed while the action is running. */
export function ConfirmationDialog({
  open,
  title,
  description,
  action,
  busyAction,
  isBusy,
  variant = 'default',
  onConfirm,
  onClose,
  children,
}: ConfirmationDialogProps) {
  // `onOpenChange` also reports closing by keyboard. The chain reaches `onClose` only if the
  // dialog is to close and nothing is running.
  return (
    <AlertDialog open={open} onOpenChange={(isOpen) => isOpen || isBusy || onClose()}>
      <AlertDialogContent className="max-w-md">
        <AlertDialogTitle>{title}</AlertDialogTitle>
        <AlertDialogDescription>{description}</AlertDialogDescription>
        {children}
        <AlertDialogFooter>
          <Button variant="ghost" disabled={isBusy} onClick={onClose}>
            Cancel
          </Button>
          <Button variant={variant} disabled={isBusy} onClick={onConfirm}>
            {isBusy ? busyAction : action}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  )
}
