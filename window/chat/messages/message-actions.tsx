import { Check, Copy, type LucideIcon } from 'lucide-react'
import type { ReactNode } from 'react'
import { Button } from '../../ui/button.tsx'
import { cn } from '../../ui/cn.ts'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/tooltip.tsx'
import { useCopied } from '../../ui/use-copied.ts'

const COPIED_LABEL_MS = 1500

/** The buttons below a message. They appear when the pointer is over the message, or the focus is within it. */
export function MessageActions({ align, children }: { align: 'start' | 'end'; children: ReactNode }) {
  return (
    <div
      className={cn(
        'mt-1 flex h-7 gap-0.5 opacity-0 transition-opacity group-focus-within/message:opacity-100 group-hover/message:opacity-100',
        align === 'end' ? 'justify-end' : '-ml-1.5',
      )}
    >
      {children}
    </div>
  )
}

interface MessageActionButtonProps {
  label: string
  icon: LucideIcon
  onClick: () => void
}

export function MessageActionButton({ label, icon: Icon, onClick }: MessageActionButtonProps) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button variant="ghost" size="icon-sm" aria-label={label} onClick={onClick}>
          <Icon />
        </Button>
      </TooltipTrigger>
      <TooltipContent side="bottom">{label}</TooltipContent>
    </Tooltip>
  )
}

interface CopyMessageButtonProps {
  content: () => string
  onCopy: (text: string) => Promise<void>
}

/** Copies the text of a message. The label changes to "Copied" for a moment if that has worked. */
export function CopyMessageButton({ content, onCopy }: CopyMessageButtonProps) {
  const { isCopied, showCopied } = useCopied(COPIED_LABEL_MS)
  const copy = () => onCopy(content()).then(showCopied, () => {}) // the label doesn't change if copying fails
  return (
    <MessageActionButton
      label={isCopied ? 'Copied' : 'Copy as markdown'}
      icon={isCopied ? Check : Copy}
      onClick={() => void copy()}
    />
  )
}
