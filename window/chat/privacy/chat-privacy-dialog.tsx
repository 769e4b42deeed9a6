import { ChevronRight, Lock, ShieldCheck, X } from 'lucide-react'
import { type ReactNode, type RefObject, useRef, useState } from 'react'
import { Button } from '../../ui/button.tsx'
import { Dialog, DialogContent, DialogDescription, DialogTitle, DialogTrigger } from '../../ui/dialog.tsx'
import { Popover, PopoverClose, PopoverContent, PopoverTrigger } from '../../ui/popover.tsx'
import { AiVerificationFrame } from '../ai-verification-frame.tsx'
import { PrivacyDiagram } from './privacy-diagram.tsx'

interface ChatPrivacyDialogProps {
  /** If this is undefined, the component shows a button that opens the dialog. */
  open?: boolean
  onOpenChange?: (isOpen: boolean) => void
  finalFocus?: RefObject<HTMLElement | null>
}

const TITLE = 'Your chats are private by design'

/**
 * The dialog that explains how reflections stay private. The user can also verify there that the AI runs in secure
 * hardware.
 */
export function ChatPrivacyDialog({ open, onOpenChange, finalFocus }: ChatPrivacyDialogProps) {
  const title = useRef<HTMLHeadingElement>(null)
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      {open === undefined && (
        <DialogTrigger asChild>
          <Button variant="ghost" size="sm" className="-ml-2.5">
            <Lock className="size-3.5 text-ink-faint" />
            {TITLE}
          </Button>
        </DialogTrigger>
      )}
      <DialogContent
        initialFocus={title}
        finalFocus={finalFocus}
        className="max-h-[calc(100vh-2rem)] max-w-[900px] gap-6 p-7 max-sm:p-5"
      >
        <div className="grid gap-2 pr-8">
          <DialogTitle ref={title} tabIndex={-1} className="font-book text-h2 outline-none">
            {TITLE}
          </DialogTitle>
          <DialogDescription className="max-w-read">
            Your chats are encrypted before they leave your device and stay private when AI processes them. Every layer
            protects your writing.
          </DialogDescription>
        </div>
        <PrivacyDiagram />
        <div className="grid gap-x-6 gap-y-5 sm:grid-cols-3">
          <PrivacyLayer title="On-device encryption">
            Your chats stay encrypted on your device and protected by your journal password.
          </PrivacyLayer>
          <PrivacyLayer title="End-to-end encrypted backup">
            Chat content is encrypted before it reaches the cloud. Only your devices can decrypt it.
          </PrivacyLayer>
          <PrivacyLayer title="Confidential AI" verification={<LiveVerification />}>
            AI runs inside secure hardware, keeping your messages private from Orvale, AI providers, and cloud
            operators.
          </PrivacyLayer>
        </div>
      </DialogContent>
    </Dialog>
  )
}

function PrivacyLayer({
  title,
  verification,
  children,
}: {
  title: string
  verification?: ReactNode
  children: ReactNode
}) {
  return (
    <section>
      <h3 className="text-ui font-medium text-ink">{title}</h3>
      <p className="mt-1 text-label text-ink-soft">{children}</p>
      {verification}
    </section>
  )
}

/**
 * A button that opens a popover in which the user can verify that the AI runs in secure hardware. This component stores
 * whether the popover is open, so the popover closes together with the dialog around it.
 */
function LiveVerification() {
  const heading = useRef<HTMLHeadingElement>(null)
  const [isOpen, setOpen] = useState(false)
  return (
    <Popover open={isOpen} onOpenChange={setOpen} modal>
      <PopoverTrigger asChild>
        <Button variant="ghost" size="sm" aria-label="View live AI verification" className="mt-2 -ml-2.5">
          <ShieldCheck className="size-3.5 text-ink-faint" />
          View live verification
          <ChevronRight className="size-3.5 text-ink-faint" />
        </Button>
      </PopoverTrigger>
      <PopoverContent
        side="top"
        align="end"
        sideOffset={10}
        initialFocus={heading}
        aria-labelledby="live-ai-verification"
        className="relative max-h-[calc(100vh-2rem)] w-[min(640px,calc(100vw-2rem))] overflow-y-auto"
      >
        <h4 id="live-ai-verification" ref={heading} tabIndex={-1} className="text-ui font-medium text-ink outline-none">
          Live AI verification
        </h4>
        <p className="mt-1 mb-3 text-label text-ink-soft">Tinfoil checks that AI runs inside protected hardware.</p>
        <PopoverClose asChild>
          <Button variant="ghost" size="icon-sm" aria-label="Close AI verification" className="absolute top-3 right-3">
            <X />
          </Button>
        </PopoverClose>
        <AiVerificationFrame compact />
      </PopoverContent>
    </Popover>
  )
}
