import type { ReactNode } from 'react'
import { Button } from '../../ui/button.tsx'
import { Kbd } from '../../ui/kbd.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/tooltip.tsx'
import { noDragStyle } from './window-drag.ts'

interface TitleBarIconButtonProps {
  label: string
  tooltip?: string
  shortcut?: string
  disabled?: boolean
  onClick: () => void
  /** The icon. */
  children: ReactNode
}

export function TitleBarIconButton({
  label,
  tooltip = label,
  shortcut,
  disabled,
  onClick,
  children,
}: TitleBarIconButtonProps) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          variant="ghost"
          size="icon-sm"
          aria-label={label}
          disabled={disabled}
          focusableWhenDisabled={false}
          onClick={onClick}
          style={noDragStyle}
          className="pointer-events-auto"
        >
          {children}
        </Button>
      </TooltipTrigger>
      <TooltipContent side="bottom">
        {tooltip}
        {shortcut && <Kbd>{shortcut}</Kbd>}
      </TooltipContent>
    </Tooltip>
  )
}
