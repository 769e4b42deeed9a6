/*
 * Builds a panel at one edge of the window from the Base UI dialog. `SheetContent` renders the
 * backdrop and the panel in a portal, and `sides` decides where the panel lies and from where it
 * slides. The overlay style, close button, title and description come from the ordinary dialog, so
 * changes there also affect sheets.
 */
import { Dialog as BaseDialog } from '@base-ui/react/dialog'
import type { ComponentProps } from 'react'
import type { Styled } from './as-child.ts'
import { cn } from './cn.ts'
import { CloseButton, DialogDescription, DialogTitle, overlayClassName } from './dialog.tsx'

/** A panel that slides in from an edge of the window. */
export const Sheet = BaseDialog.Root

/**
 * The starting and ending styles move the panel towards its own edge, so it enters and leaves on
 * that side. The subtracted 1.5rem is the margin of 0.75rem on both sides. With a root font size
 * of 16px, a window of 375px gives a side panel of 351px, and a wide window stops it at 384px.
 */
const sides = {
  right:
    'inset-y-3 right-3 w-[calc(100vw-1.5rem)] max-w-sm data-starting-style:translate-x-8 data-ending-style:translate-x-8',
  left: 'inset-y-3 left-3 w-[calc(100vw-1.5rem)] max-w-sm data-starting-style:-translate-x-8 data-ending-style:-translate-x-8',
  top: 'inset-x-3 top-3 max-h-[calc(100vh-1.5rem)] data-starting-style:-translate-y-8 data-ending-style:-translate-y-8',
  bottom:
    'inset-x-3 bottom-3 max-h-[calc(100vh-1.5rem)] data-starting-style:translate-y-8 data-ending-style:translate-y-8',
}

interface SheetContentProps extends Styled<BaseDialog.Popup.Props> {
  side?: keyof typeof sides
  showCloseButton?: boolean
}

export function SheetContent({
  side = 'right',
  showCloseButton = true,
  className,
  children,
  ...props
}: SheetContentProps) {
  return (
    <BaseDialog.Portal>
      <BaseDialog.Backdrop data-slot="sheet-overlay" className={overlayClassName} />
      <BaseDialog.Popup
        data-slot="sheet-content"
        data-side={side}
        className={cn(
          'fixed z-50 flex flex-col gap-5 overflow-y-auto rounded-sheet bg-raised p-5 text-ui text-ink shadow-dialog outline-none transition-[translate,opacity] duration-(--time-move) data-starting-style:opacity-0 data-ending-style:opacity-0',
          sides[side],
          className,
        )}
        {...props}
      >
        {children}
        {showCloseButton && <CloseButton />}
      </BaseDialog.Popup>
    </BaseDialog.Portal>
  )
}

export function SheetHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="sheet-header" className={cn('grid gap-1.5 pr-8', className)} {...props} />
}

export function SheetTitle(props: ComponentProps<typeof DialogTitle>) {
  return <DialogTitle data-slot="sheet-title" {...props} />
}

export function SheetDescription(props: ComponentProps<typeof DialogDescription>) {
  return <DialogDescription data-slot="sheet-description" {...props} />
}
