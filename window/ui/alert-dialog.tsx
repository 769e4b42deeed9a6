/*
 * Gives the parts of Base UI's alert dialog the look of this app. The root holds the open state,
 * and the other Base UI parts read it from React context, so they must be rendered inside
 * `AlertDialog`. The trigger and the close button accept `asChild`, which `resolveTriggerProps`
 * converts for Base UI. Callers' properties are spread last and so replace the defaults set here,
 * except `className`, which is passed through `cn`.
 */
import { AlertDialog as BaseAlertDialog } from '@base-ui/react/alert-dialog'
import type { ComponentProps } from 'react'
import { resolveTriggerProps, type Styled, type WithAsChild } from './as-child.ts'
import { cn } from './cn.ts'
import { DialogFooter, overlayClassName } from './dialog.tsx'

/**
 * A dialog in which the user must decide something. Clicking outside doesn't close it. Put the button that cancels
 * first, and the action last. Keep `open` true while the action is running.
 */
export const AlertDialog = BaseAlertDialog.Root

export function AlertDialogTrigger(props: WithAsChild<BaseAlertDialog.Trigger.Props>) {
  return <BaseAlertDialog.Trigger data-slot="alert-dialog-trigger" {...resolveTriggerProps(props)} />
}

export function AlertDialogClose(props: WithAsChild<BaseAlertDialog.Close.Props>) {
  return <BaseAlertDialog.Close data-slot="alert-dialog-close" {...resolveTriggerProps(props)} />
}

/**
 * Brings its own portal and backdrop, so callers supply just the contents. `forceRender` draws the
 * backdrop even if this dialog is nested in another one, where Base UI would leave it out.
 * Contents taller than the window scroll inside the popup.
 */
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

/**
 * Base UI uses this as the accessible name of the dialog.
 */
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
