import type { ReactNode } from 'react'
import { Button } from '../../ui/button.tsx'
import { Kbd } from '../../ui/kbd.tsx'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/tooltip.tsx'
import { noDragStyle } from './window-drag.ts'

interface TitleBarIconButtonProps {
  id?: string
  label: string
  tooltip?: string
  shortcut?: string
  disabled?: boolean
  onClick: () => void
  /** The icon. */
  children: ReactNode
}

export function TitleBarIconButton({
  id,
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
          id={id}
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
