import { AlertDialog as BaseAlertDialog } from '@base-ui/react/alert-dialog'
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'
import { type Composed, composedTrigger, type Styled } from './compose.ts'
import { DialogFooter, overlayClassName } from './dialog.tsx'

/**
 * A question that wants an answer: a press beside it doesn't close it. The quiet button comes first, the action last.
 * While the action runs, the caller keeps `open` true.
 */
export const AlertDialog = BaseAlertDialog.Root

export function AlertDialogTrigger(props: Composed<BaseAlertDialog.Trigger.Props>) {
  return <BaseAlertDialog.Trigger data-slot="alert-dialog-trigger" {...composedTrigger(props)} />
}

export function AlertDialogClose(props: Composed<BaseAlertDialog.Close.Props>) {
  return <BaseAlertDialog.Close data-slot="alert-dialog-close" {...composedTrigger(props)} />
}

export function AlertDialogContent({ className, ...props }: Styled<BaseAlertDialog.Popup.Props>) {
  return (
    <BaseAlertDialog.Portal>
      <BaseAlertDialog.Backdrop data-slot="alert-dialog-overlay" forceRender className={overlayClassName} />
      <BaseAlertDialog.Popup
        data-slot="alert-dialog-content"
        className={cn(
          'fixed left-1/2 top-1/2 z-50 max-h-[calc(100vh-4rem)] w-[calc(100vw-4rem)] max-w-sm -translate-x-1/2 -translate-y-1/2 overflow-y-auto rounded-sheet bg-raised p-5 text-ui text-ink shadow-dialog outline-none animate-open',
          className,
        )}
        {...props}
      />
    </BaseAlertDialog.Portal>
  )
}

export function AlertDialogTitle({ className, ...props }: Styled<BaseAlertDialog.Title.Props>) {
  return (
    <BaseAlertDialog.Title
      data-slot="alert-dialog-title"
      className={cn('font-book text-h3 text-ink', className)}
      {...props}
    />
  )
}

export function AlertDialogDescription({ className, ...props }: Styled<BaseAlertDialog.Description.Props>) {
  return (
    <BaseAlertDialog.Description
      data-slot="alert-dialog-description"
      className={cn('mt-1.5 text-ui text-ink-soft', className)}
      {...props}
    />
  )
}

export function AlertDialogFooter({ className, ...props }: ComponentProps<typeof DialogFooter>) {
  return <DialogFooter data-slot="alert-dialog-footer" className={cn('mt-5', className)} {...props} />
}
