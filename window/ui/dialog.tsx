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
import { resolveTriggerProps, type Styled, type WithAsChild } from './as-child.ts'
import { Button } from './button.tsx'
import { cn } from './cn.ts'

/** `Dialog` and `DialogContent` share this, so that pressing Escape once doesn't close the dialog twice. */
interface EscapeState {
  dialogActions: RefObject<BaseDialog.Root.Actions | null>
  /** The keyboard events that `Dialog` has already handled. */
  handledEvents: WeakSet<Event>
}

const EscapeContext = createContext<EscapeState | null>(null)

export function Dialog({ actionsRef, onOpenChange, ...props }: BaseDialog.Root.Props) {
  const dialogActions = useRef<BaseDialog.Root.Actions>(null)
  const [escapeState] = useState<EscapeState>(() => ({ dialogActions, handledEvents: new WeakSet() }))
  useImperativeHandle(actionsRef, () => ({
    close: () => dialogActions.current?.close(),
    unmount: () => dialogActions.current?.unmount(),
  }))

  return (
    <EscapeContext value={escapeState}>
      <BaseDialog.Root
        actionsRef={dialogActions}
        onOpenChange={(open, details) => {
          if (details.reason === 'escape-key') {
            escapeState.handledEvents.add(details.event)
            // Stay open if a control in the dialog has used this key itself, for example to clear a field.
            if (details.event.defaultPrevented) return details.cancel()
          }
          // Ignore the second click of the double click that has opened the dialog.
          if (details.reason === 'outside-press' && details.event.detail > 1) return details.cancel()
          onOpenChange?.(open, details)
        }}
        {...props}
      />
    </EscapeContext>
  )
}

export function DialogTrigger(props: WithAsChild<BaseDialog.Trigger.Props>) {
  return <BaseDialog.Trigger data-slot="dialog-trigger" {...resolveTriggerProps(props)} />
}

export function DialogClose(props: WithAsChild<BaseDialog.Close.Props>) {
  return <BaseDialog.Close data-slot="dialog-close" {...resolveTriggerProps(props)} />
}

export const overlayClassName =
  'fixed inset-0 z-50 bg-scrim transition-opacity duration-(--time-open) data-starting-style:opacity-0 data-ending-style:opacity-0'

const panelClassName =
  'fixed left-1/2 top-1/2 z-50 grid max-h-[calc(100vh-4rem)] w-[calc(100vw-4rem)] max-w-md -translate-x-1/2 -translate-y-1/2 gap-5 overflow-y-auto rounded-sheet bg-raised p-5 text-ui text-ink shadow-dialog outline-none'

interface DialogContentProps extends Styled<BaseDialog.Popup.Props> {
  showCloseButton?: boolean
  /** Leaves out the usual size, position and colours, so that the caller can set them. */
  unstyled?: boolean
  onEscapeKeyDown?: (event: KeyboardEvent) => void
  overlayClassName?: string
}

export function DialogContent({
  showCloseButton = true,
  unstyled = false,
  onEscapeKeyDown,
  overlayClassName: extraOverlayClassName,
  className,
  children,
  ...props
}: DialogContentProps) {
  const content = useRef<HTMLDivElement>(null)
  return (
    <BaseDialog.Portal>
      <BaseDialog.Backdrop
        data-slot="dialog-overlay"
        className={cn(overlayClassName, extraOverlayClassName)}
        // A click outside doesn't always close the dialog, for example if it contains unsaved text. Keep the focus in
        // the dialog then.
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
 * Closes the dialog on Escape, even if an element inside the dialog has stopped the event. Base UI doesn't notice
 * stopped events.
 */
function CloseOnEscape({
  content,
  onEscapeKeyDown,
}: {
  content: RefObject<HTMLElement | null>
  onEscapeKeyDown: DialogContentProps['onEscapeKeyDown']
}) {
  const escapeState = useContext(EscapeContext)
  const latestOnEscapeKeyDown = useRef(onEscapeKeyDown)
  useEffect(() => {
    latestOnEscapeKeyDown.current = onEscapeKeyDown
  })
  useEffect(() => {
    const handleKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.isComposing || event.defaultPrevented) return
      const isInDialog = event.target instanceof Node && content.current?.contains(event.target)
      if (!isInDialog) return
      latestOnEscapeKeyDown.current?.(event)
      if (event.defaultPrevented) return
      // Wait until all listeners have run. If a control has used the key itself and called `preventDefault`, the dialog
      // stays open.
      setTimeout(() => {
        const isHandled = event.defaultPrevented || escapeState?.handledEvents.has(event)
        if (!isHandled) escapeState?.dialogActions.current?.close()
      })
    }
    document.addEventListener('keydown', handleKeyDown, { capture: true })
    return () => document.removeEventListener('keydown', handleKeyDown, { capture: true })
  }, [content, escapeState])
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
