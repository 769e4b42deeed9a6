import { Dialog as BaseDialog } from '@base-ui/react/dialog'
import { X } from 'lucide-react'
import {
  type ComponentProps,
  createContext,
  type RefObject,
  useContext,
  useEffect,
  useImperativeHandle,
  useRef,
  useState,
} from 'react'
import { Button } from './button.tsx'
import { cn } from './cn.ts'
import { type Composed, composedTrigger, type Styled } from './compose.ts'

/** What root and content share, so that one press of Escape closes the dialog once. */
interface EscapeHandling {
  actions: RefObject<BaseDialog.Root.Actions | null>
  /** The presses that the root has dealt with. */
  seen: WeakSet<Event>
}

const EscapeContext = createContext<EscapeHandling | null>(null)

export function Dialog({ actionsRef, onOpenChange, ...props }: BaseDialog.Root.Props) {
  const actions = useRef<BaseDialog.Root.Actions>(null)
  const [handling] = useState<EscapeHandling>(() => ({ actions, seen: new WeakSet() }))
  useImperativeHandle(actionsRef, () => ({
    close: () => actions.current?.close(),
    unmount: () => actions.current?.unmount(),
  }))

  return (
    <EscapeContext value={handling}>
      <BaseDialog.Root
        actionsRef={actions}
        onOpenChange={(open, details) => {
          if (details.reason === 'escape-key') {
            handling.seen.add(details.event)
            // A control inside the dialog took this press for itself.
            if (details.event.defaultPrevented) return details.cancel()
          }
          // The second half of the double click that opened the dialog.
          if (details.reason === 'outside-press' && details.event.detail > 1) return details.cancel()
          onOpenChange?.(open, details)
        }}
        {...props}
      />
    </EscapeContext>
  )
}

export function DialogTrigger(props: Composed<BaseDialog.Trigger.Props>) {
  return <BaseDialog.Trigger data-slot="dialog-trigger" {...composedTrigger(props)} />
}

export function DialogClose(props: Composed<BaseDialog.Close.Props>) {
  return <BaseDialog.Close data-slot="dialog-close" {...composedTrigger(props)} />
}

export const overlayClassName =
  'fixed inset-0 z-50 bg-scrim transition-opacity duration-(--time-open) data-starting-style:opacity-0 data-ending-style:opacity-0'

const panelClassName =
  'fixed left-1/2 top-1/2 z-50 grid max-h-[calc(100vh-4rem)] w-[calc(100vw-4rem)] max-w-md -translate-x-1/2 -translate-y-1/2 gap-5 overflow-y-auto rounded-sheet bg-raised p-5 text-ui text-ink shadow-dialog outline-none'

interface DialogContentProps extends Styled<BaseDialog.Popup.Props> {
  showCloseButton?: boolean
  /** Leaves size, place and colours to the caller. */
  unstyled?: boolean
  onEscapeKeyDown?: (event: KeyboardEvent) => void
  overlayClassName?: string
}

export function DialogContent({
  showCloseButton = true,
  unstyled = false,
  onEscapeKeyDown,
  overlayClassName: overlay,
  className,
  children,
  ...props
}: DialogContentProps) {
  const content = useRef<HTMLDivElement>(null)
  return (
    <BaseDialog.Portal>
      <BaseDialog.Backdrop
        data-slot="dialog-overlay"
        className={cn(overlayClassName, overlay)}
        // A dialog that stays open for what is written in it keeps the cursor too.
        onMouseDown={(event) => event.preventDefault()}
      />
      <BaseDialog.Popup
        ref={content}
        data-slot="dialog-content"
        className={cn(!unstyled && panelClassName, 'animate-open', className)}
        {...props}
      >
        <CloseOnEscape content={content} onEscapeKeyDown={onEscapeKeyDown} />
        {children}
        {showCloseButton && <CloseButton />}
      </BaseDialog.Popup>
    </BaseDialog.Portal>
  )
}

/** The cross in the top corner, of dialogs and sheets. */
export function CloseButton() {
  return (
    <BaseDialog.Close
      data-slot="dialog-close"
      render={<Button variant="ghost" size="icon-sm" className="absolute top-3 right-3" />}
    >
      <X />
      <span className="sr-only">Close</span>
    </BaseDialog.Close>
  )
}

/**
 * Closes the dialog for an Escape that the headless kit never gets to see, since something inside stopped it on its
 * way up. Whether a control used the press for itself shows only when all have had it, so this waits for the next task.
 */
function CloseOnEscape({
  content,
  onEscapeKeyDown,
}: {
  content: RefObject<HTMLElement | null>
  onEscapeKeyDown: DialogContentProps['onEscapeKeyDown']
}) {
  const handling = useContext(EscapeContext)
  const caller = useRef(onEscapeKeyDown)
  useEffect(() => {
    caller.current = onEscapeKeyDown
  })
  useEffect(() => {
    const watch = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented) return
      if (!(event.target instanceof Node) || !content.current?.contains(event.target)) return
      caller.current?.(event)
      if (event.defaultPrevented) return
      setTimeout(() => {
        if (!event.defaultPrevented && !handling?.seen.has(event)) handling?.actions.current?.close()
      })
    }
    document.addEventListener('keydown', watch, { capture: true })
    return () => document.removeEventListener('keydown', watch, { capture: true })
  }, [content, handling])
  return null
}

export function DialogHeader({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="dialog-header" className={cn('grid gap-1.5 pr-8', className)} {...props} />
}

export function DialogFooter({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="dialog-footer" className={cn('flex flex-wrap justify-end gap-2', className)} {...props} />
}

export function DialogTitle({ className, ...props }: Styled<BaseDialog.Title.Props>) {
  return (
    <BaseDialog.Title data-slot="dialog-title" className={cn('font-book text-h3 text-ink', className)} {...props} />
  )
}

export function DialogDescription({ className, ...props }: Styled<BaseDialog.Description.Props>) {
  return (
    <BaseDialog.Description
      data-slot="dialog-description"
      className={cn('text-ui text-ink-soft', className)}
      {...props}
    />
  )
}
