/*
 * Wraps Base UI's menu parts in styled components. The content passes through a portal and a
 * positioner to a popup, which the plain surface component draws, so that menus run by another
 * library can share the look. Items take their look from shared class strings that react to data
 * attributes. Groups set a flag in a context, and a label reads it to decide whether it names its
 * group.
 */
import { Menu } from '@base-ui/react/menu'
import { Check, ChevronRight } from 'lucide-react'
import { type ComponentProps, createContext, useContext } from 'react'
import { resolveAsChild, resolveTriggerProps, type Styled, type WithAsChild } from './as-child.ts'
import { cn } from './cn.ts'
import type { Placement } from './placement.ts'
import { SwitchIndicator } from './switch-indicator.tsx'

export const dropdownMenuPanelClassName = 'min-w-36 rounded-card bg-raised p-1 text-ink shadow-float outline-none'
export const dropdownMenuItemBaseClassName =
  'flex min-h-8 items-center gap-2.5 rounded-control px-2.5 py-1 text-ui outline-none select-none data-disabled:pointer-events-none data-disabled:opacity-45 [&_svg]:text-ink-faint'
/**
 * A submenu trigger has data-popup-open while its submenu is open, so it keeps its highlight after
 * the pointer or focus moves into the submenu.
 */
export const dropdownMenuHighlightClassName = 'data-highlighted:bg-hover data-popup-open:bg-hover'
export const dropdownMenuItemClassName = `${dropdownMenuItemBaseClassName} ${dropdownMenuHighlightClassName} data-[variant=destructive]:text-danger data-[variant=destructive]:data-highlighted:bg-danger-wash data-[variant=destructive]:[&_svg]:text-danger data-inset:pl-9`
export const dropdownMenuLabelClassName = 'px-2.5 pt-2 pb-1 text-note font-medium text-ink-faint data-inset:pl-9'

export const DropdownMenu = Menu.Root
export const DropdownMenuSub = Menu.SubmenuRoot

export function DropdownMenuTrigger(props: WithAsChild<Menu.Trigger.Props>) {
  return <Menu.Trigger data-slot="dropdown-menu-trigger" {...resolveTriggerProps(props)} />
}

/**
 * False unless a group component sets it, so a label outside a group becomes a plain div. Base
 * UI's GroupLabel needs a surrounding group and can't be used there.
 */
const InGroup = createContext(false)

export function DropdownMenuGroup(props: Menu.Group.Props) {
  return (
    <InGroup value>
      <Menu.Group data-slot="dropdown-menu-group" {...props} />
    </InGroup>
  )
}

export function DropdownMenuRadioGroup(props: Menu.RadioGroup.Props) {
  return (
    <InGroup value>
      <Menu.RadioGroup data-slot="dropdown-menu-radio-group" {...props} />
    </InGroup>
  )
}

export function DropdownMenuSeparator({ className, ...props }: Styled<Menu.Separator.Props>) {
  return (
    <Menu.Separator
      data-slot="dropdown-menu-separator"
      className={cn('mx-2.5 my-1 h-px bg-line', className)}
      {...props}
    />
  )
}

type ContentProps = Styled<Menu.Popup.Props> & Placement

/**
 * The popup is at least 9rem wide and grows with its anchor: at a root font size of 16px, an 80px
 * trigger gives 144px and a 240px trigger gives 240px. Its height is capped by the available
 * space, and longer menus scroll.
 */
export function DropdownMenuContent({
  side = 'bottom',
  align = 'start',
  sideOffset = 4,
  alignOffset,
  anchor,
  container,
  className,
  ...props
}: ContentProps) {
  // Because props come after data-slot, here and in the surface, a data-slot from the caller
  // replaces the default. DropdownMenuSubContent depends on this.
  return (
    <Menu.Portal container={container}>
      <Menu.Positioner {...{ side, align, sideOffset, alignOffset, anchor }} className="isolate z-50 outline-none">
        <Menu.Popup
          data-slot="dropdown-menu-content"
          render={<DropdownMenuSurface />}
          className={cn(
            'max-h-(--available-height) min-w-[max(9rem,var(--anchor-width))] max-w-(--available-width) origin-(--transform-origin) animate-open overflow-y-auto',
            className,
          )}
          {...props}
        />
      </Menu.Positioner>
    </Menu.Portal>
  )
}

/**
 * Opens to the side of its trigger by default. alignOffset, anchor and container stay in props and
 * reach DropdownMenuContent from there.
 */
export function DropdownMenuSubContent({
  side = 'right',
  align = 'start',
  sideOffset = 4,
  className,
  ...props
}: ContentProps) {
  return (
    <DropdownMenuContent
      data-slot="dropdown-menu-sub-content"
      className={cn('min-w-36', className)}
      {...{ side, align, sideOffset }}
      {...props}
    />
  )
}

interface Inset {
  /** Indents the text, so that it lines up with items that have an icon. */
  inset?: boolean
}

interface ItemLook extends Inset {
  variant?: 'default' | 'destructive'
}

export function DropdownMenuItem({
  variant = 'default',
  inset,
  className,
  ...props
}: WithAsChild<Menu.Item.Props> & ItemLook) {
  // React writes a false data attribute as the text "false", and the data-inset classes match
  // whenever the attribute exists. Turning false into undefined leaves the attribute out, so the
  // item isn't indented.
  return (
    <Menu.Item
      data-slot="dropdown-menu-item"
      data-variant={variant}
      data-inset={inset || undefined}
      className={cn(dropdownMenuItemClassName, className)}
      {...resolveAsChild(props)}
    />
  )
}

export function DropdownMenuCheckboxItem({
  inset,
  className,
  children,
  ...props
}: Styled<Menu.CheckboxItem.Props> & Inset) {
  return (
    <Menu.CheckboxItem
      data-slot="dropdown-menu-checkbox-item"
      data-inset={inset || undefined}
      className={cn(dropdownMenuItemClassName, className)}
      {...props}
    >
      {children}
      <Menu.CheckboxItemIndicator className="ml-auto pl-2">
        <Check className="text-pen!" />
      </Menu.CheckboxItemIndicator>
    </Menu.CheckboxItem>
  )
}

/**
 * Must sit inside a DropdownMenuRadioGroup, which holds the chosen value. The check mark appears
 * on the item whose value equals it.
 */
export function DropdownMenuRadioItem({ inset, className, children, ...props }: Styled<Menu.RadioItem.Props> & Inset) {
  return (
    <Menu.RadioItem
      data-slot="dropdown-menu-radio-item"
      data-inset={inset || undefined}
      className={cn(dropdownMenuItemClassName, className)}
      {...props}
    >
      {children}
      <Menu.RadioItemIndicator className="ml-auto pl-2">
        <Check className="text-pen!" />
      </Menu.RadioItemIndicator>
    </Menu.RadioItem>
  )
}

/**
 * The switch is drawn from the checked prop and not from Base UI's own state, so the caller has to
 * store the new value in onCheckedChange and pass it back. Without checked, the item stays off.
 */
export function DropdownMenuSwitchItem({
  checked = false,
  className,
  children,
  ...props
}: Styled<Menu.CheckboxItem.Props>) {
  return (
    <Menu.CheckboxItem
      data-slot="dropdown-menu-switch-item"
      checked={checked}
      className={cn(dropdownMenuItemClassName, 'justify-between', className)}
      {...props}
    >
      {children}
      <SwitchIndicator on={checked} />
    </Menu.CheckboxItem>
  )
}

/** A heading in the menu. Inside a `DropdownMenuGroup`, it is also the group's name for screen readers. */
export function DropdownMenuLabel({ inset, ...props }: ComponentProps<'div'> & Inset) {
  const label = <DropdownMenuLabelSurface data-inset={inset || undefined} {...props} />
  return useContext(InGroup) ? <Menu.GroupLabel render={label} /> : label
}

/**
 * The bdi element keeps a right-to-left value from reordering the text around it, and the title
 * shows the full value when it is truncated.
 */
export function DropdownMenuSubTrigger({
  inset,
  selectedValue,
  className,
  children,
  ...props
}: Styled<Menu.SubmenuTrigger.Props> & Inset & { selectedValue?: string | undefined }) {
  return (
    <Menu.SubmenuTrigger
      data-slot="dropdown-menu-sub-trigger"
      data-inset={inset || undefined}
      className={cn(dropdownMenuItemClassName, className)}
      {...props}
    >
      {children}
      <span className="ml-auto flex min-w-0 items-center gap-1 pl-4 text-label text-ink-faint">
        {selectedValue && (
          <bdi className="truncate" title={selectedValue}>
            {selectedValue}
          </bdi>
        )}
        <ChevronRight className="size-3.5" />
      </span>
    </Menu.SubmenuTrigger>
  )
}

/**
 * These components only provide the look of a menu and its items. Use them for menus that another library opens and
 * controls.
 */
export function DropdownMenuSurface({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="dropdown-menu-surface" className={cn(dropdownMenuPanelClassName, className)} {...props} />
}

/**
 * The classes react to data-highlighted, data-disabled, data-variant and data-inset, so the caller
 * or the controlling library has to set these attributes.
 */
export function DropdownMenuItemSurface({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="dropdown-menu-item-surface" className={cn(dropdownMenuItemClassName, className)} {...props} />
}

export function DropdownMenuLabelSurface({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="dropdown-menu-label" className={cn(dropdownMenuLabelClassName, className)} {...props} />
}
