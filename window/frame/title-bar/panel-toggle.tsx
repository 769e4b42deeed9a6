import type { ReactNode, Ref, RefObject } from 'react'
import { Button } from '../../ui/button.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/tooltip.tsx'
import { noDragStyle } from './window-drag.ts'

interface PanelToggleProps {
  ref?: Ref<HTMLButtonElement>
  label: string
  /** Name of the panel in the tooltip, such as "chats" in "Show chats". */
  panelName: string
  panelId: string
  isOpen: boolean
  disabled?: boolean
  onClick: () => void
  /** The icon. */
  children: ReactNode
}

export function PanelToggle({
  ref,
  label,
  panelName: shown,
  panelId,
  isOpen,
  disabled,
  onClick,
  children,
}: PanelToggleProps) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          ref={ref}
          variant="ghost"
          size="icon-sm"
          aria-label={label}
          aria-controls={panelId}
          aria-expanded={isOpen}
          disabled={disabled}
          style={noDragStyle}
          onClick={onClick}
        >
          {children}
        </Button>
      </TooltipTrigger>
      <TooltipContent side="bottom">{`${isOpen ? 'Hide' : 'Show'} ${shown}`}</TooltipContent>
    </Tooltip>
  )
}

/** Focuses the button after its panel was closed, unless a dialog has opened since then. */
export function focusPanelToggle(toggle: RefObject<HTMLButtonElement | null>): void {
  requestAnimationFrame(() => {
    if (!document.querySelector('[role=dialog], [role=alertdialog]')) toggle.current?.focus()
  })
}
