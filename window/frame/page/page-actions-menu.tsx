import { Ellipsis } from 'lucide-react'
import type { ReactNode, Ref } from 'react'
import { Button } from '../../ui/button.tsx'
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from '../../ui/dropdown-menu.tsx'
import { noDragStyle } from '../title-bar/window-drag.ts'

interface ActionsMenuProps {
  /** Accessible name of the button, which shows only three dots. */
  label: string
  ref?: Ref<HTMLButtonElement>
  className?: string
  children: ReactNode
}

/**
 * A button with three dots in the title bar or in the header of a dialog. It opens a menu with everything that can be
 * done with the shown item.
 */
export function PageActionsMenu({ label, ref, className = 'w-52', children }: ActionsMenuProps) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <Button ref={ref} variant="ghost" size="icon-sm" aria-label={label} style={noDragStyle}>
          <Ellipsis />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" sideOffset={6} className={className}>
        {children}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
