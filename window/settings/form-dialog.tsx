import type { ComponentProps, FormEvent, ReactNode } from 'react'
import { FormError, PasswordField } from '../account/form-parts.tsx'
import { Button, type ButtonVariant } from '../ui/button.tsx'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../ui/dialog.tsx'

interface FormDialogProps {
  open: boolean
  title: string
  description: string
  error?: string | undefined
  /** True while the action is running. The dialog can't be closed during this time. */
  isBusy?: boolean
  action: string
  busyAction?: string
  variant?: ButtonVariant
  canSubmit?: boolean
  /** The button that is shown instead of "Cancel". */
  back?: { label: string; run: () => void }
  onSubmit: (values: FormData) => void
  onClose: () => void
  /** Called when the dialog has faded out. */
  onClosed?: () => void
  /** The input fields. React removes them with their contents when the dialog closes. */
  children: ReactNode
}

export function FormDialog({
  open,
  title,
  description,
  error,
  isBusy = false,
  action,
  busyAction = action,
  variant = 'default',
  canSubmit = true,
  back,
  onSubmit,
  onClose,
  onClosed,
  children,
}: FormDialogProps) {
  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault()
    onSubmit(new FormData(event.currentTarget))
  }
  return (
    <Dialog
      open={open}
      onOpenChange={(isOpen) => isOpen || isBusy || onClose()}
      onOpenChangeComplete={(isOpen) => isOpen || onClosed?.()}
    >
      <DialogContent className="max-w-lg">
        <DialogHeader>
          <DialogTitle>{title}</DialogTitle>
          <DialogDescription>{description}</DialogDescription>
        </DialogHeader>
        <form onSubmit={submit} className="grid gap-4">
          {children}
          <FormError>{error}</FormError>
          <DialogFooter className="mt-1">
            <Button variant="ghost" disabled={isBusy} onClick={back?.run ?? onClose}>
              {back?.label ?? 'Cancel'}
            </Button>
            <Button type="submit" variant={variant} disabled={isBusy || !canSubmit}>
              {isBusy ? busyAction : action}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  )
}

export function DialogPasswordField(props: ComponentProps<typeof PasswordField>) {
  return <PasswordField className="h-9" {...props} />
}
