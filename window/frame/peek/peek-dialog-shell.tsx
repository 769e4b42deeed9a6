import { Maximize2 } from 'lucide-react'
import { type ReactNode, useEffect, useRef, useState } from 'react'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { Dialog, DialogContent, DialogDescription, DialogTitle } from '../../ui/dialog.tsx'
import { prefersReducedMotion } from '../../ui/motion.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/tooltip.tsx'

/** Duration of the dialog's fade-out, in milliseconds. */
export const PEEK_CLOSE_DELAY_MS = 200

interface PeekDialogShellProps {
  /** The title and the description are only for screen readers. */
  title: string
  description: string
  /** Called once, after the dialog has faded out. */
  onClose: () => void
  children: ReactNode
}

/** How many of these dialogs are mounted: two while one replaces another. */
let openDialogCount = 0

/** The large dialog that shows an item of the journal over the current page. */
export function PeekDialogShell({ title, description, onClose, children }: PeekDialogShellProps) {
  const [isClosing, setClosing] = useState(false)
  const [closeDelay] = useState(() => (prefersReducedMotion() ? 0 : PEEK_CLOSE_DELAY_MS))
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const heading = useRef<HTMLHeadingElement>(null)

  // If this dialog replaces another one of its kind, only the content should seem to change. The new dialog then
  // appears without a fade-in.
  const [replacesPeek] = useState(() => openDialogCount > 0)
  useEffect(() => {
    openDialogCount += 1
    return () => {
      openDialogCount -= 1
      clearTimeout(timer.current)
    }
  }, [])

  const close = () => {
    if (timer.current !== undefined) return
    setClosing(true)
    timer.current = setTimeout(onClose, closeDelay)
  }

  return (
    <Dialog open={!isClosing} onOpenChange={close}>
      <DialogContent
        unstyled
        showCloseButton={false}
        // Focus the hidden title. If the first button got the focus, its tooltip would open, too.
        initialFocus={heading}
        overlayClassName={cn('backdrop-blur-xl', replacesPeek && 'data-starting-style:opacity-100')}
        className={cn(
          'fixed inset-0 z-50 m-auto flex h-[min(51.25rem,88vh)] max-h-[calc(100vh-2rem)] w-[min(60rem,calc(100vw-2rem))] flex-col overflow-hidden rounded-sheet bg-page text-ui text-ink shadow-dialog outline-none',
          'transition-opacity duration-(--time-open) data-ending-style:opacity-0',
          replacesPeek && 'animate-none',
        )}
      >
        <DialogTitle ref={heading} tabIndex={-1} className="sr-only">
          {title}
        </DialogTitle>
        <DialogDescription className="sr-only">{description}</DialogDescription>
        {children}
      </DialogContent>
    </Dialog>
  )
}

/** The top row of the dialog. The children are buttons for its right side. */
export function PeekDialogHeader({ onOpenFullPage, children }: { onOpenFullPage?: () => void; children?: ReactNode }) {
  return (
    <div className="flex h-11 shrink-0 items-center gap-0.5 px-2">
      {onOpenFullPage && <OpenFullPageButton onClick={onOpenFullPage} />}
      <div className="ml-auto flex items-center gap-0.5">{children}</div>
    </div>
  )
}

export function OpenFullPageButton({ onClick }: { onClick: () => void }) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button variant="ghost" size="icon-sm" aria-label="Open as full page" onClick={onClick}>
          <Maximize2 className="size-[15px]" />
        </Button>
      </TooltipTrigger>
      <TooltipContent side="bottom">Open as full page</TooltipContent>
    </Tooltip>
  )
}
