import { type ComponentProps as KitProps, useBlockNoteEditor, usePortalElement } from '@blocknote/react'
import { ChevronDown } from 'lucide-react'
import type { ComponentProps } from 'react'
import { Button } from '../../ui/button.tsx'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuRadioGroup,
  DropdownMenuRadioItem,
  DropdownMenuTrigger,
} from '../../ui/dropdown-menu.tsx'
import { Kbd } from '../../ui/kbd.tsx'
import { Toggle } from '../../ui/toggle.tsx'
import { Tooltip, TooltipContent, TooltipProvider, TooltipTrigger } from '../../ui/tooltip.tsx'
import { useBlockTypeIcon, useToolbarIcon } from './icons.tsx'

export function EditorToolbar({ className, children, ...props }: KitProps['FormattingToolbar']['Root']) {
  const isForLinks = className?.includes('bn-link-toolbar')
  return (
    <TooltipProvider delay={0}>
      <div
        role="toolbar"
        data-slot="editor-toolbar"
        aria-label={isForLinks ? 'Link controls' : 'Text formatting'}
        className="flex max-w-[calc(100vw-1.25rem)] items-center gap-0.5 overflow-x-auto rounded-card bg-raised p-1 font-ui text-ink shadow-float [scrollbar-width:none]"
        {...props}
      >
        {children}
      </div>
    </TooltipProvider>
  )
}

/** BlockNote's props for a toolbar button, and the props that the button gets if it opens a menu or popover. */
type EditorToolbarButtonProps = KitProps['FormattingToolbar']['Button'] &
  Omit<ComponentProps<'button'>, 'onClick' | 'value'>

export function EditorToolbarButton({
  className: _kitStyles,
  mainTooltip,
  secondaryTooltip,
  icon,
  label = mainTooltip,
  isSelected,
  isDisabled,
  variant,
  children,
  ...props
}: EditorToolbarButtonProps) {
  const container = usePortalElement()
  const shownIcon = useToolbarIcon(label, icon)
  const buttonProps = {
    'aria-label': label,
    disabled: isDisabled,
    size: variant === 'compact' ? 'icon-xs' : 'icon-sm',
    // A click would otherwise remove the selection to which the button applies.
    onMouseDown: (event: React.MouseEvent) => event.preventDefault(),
    ...props,
    children: shownIcon ?? children,
  } as const
  const button =
    isSelected === undefined ? (
      <Button variant="ghost" {...buttonProps} />
    ) : (
      <Toggle pressed={isSelected} {...buttonProps} />
    )
  if (!mainTooltip) return button
  return (
    <Tooltip>
      <TooltipTrigger render={button} />
      <TooltipContent container={container}>
        {mainTooltip}
        {secondaryTooltip && <Kbd>{secondaryTooltip}</Kbd>}
      </TooltipContent>
    </Tooltip>
  )
}

export function EditorToolbarSelect({ items, isDisabled, portalElement }: KitProps['FormattingToolbar']['Select']) {
  const editor = useBlockNoteEditor()
  const chosen = items.find(({ isSelected }) => isSelected)
  return (
    // Focus the editor before the menu is removed. Otherwise a dialog around the editor would take the focus.
    <DropdownMenu modal={false} onOpenChange={(isOpen) => isOpen || editor.focus()}>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="sm" disabled={isDisabled}>
          {chosen?.text}
          <ChevronDown className="size-3.5 text-ink-faint" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent container={portalElement}>
        <DropdownMenuRadioGroup value={chosen?.text}>
          {items.map(({ text, icon, onClick, isDisabled }) => (
            <DropdownMenuRadioItem key={text} value={text} disabled={isDisabled} closeOnClick onClick={onClick}>
              <BlockTypeIcon text={text} icon={icon} />
              {text}
            </DropdownMenuRadioItem>
          ))}
        </DropdownMenuRadioGroup>
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

const BlockTypeIcon = ({ text, icon }: { text: string; icon: React.ReactNode }) => useBlockTypeIcon(text, icon)
