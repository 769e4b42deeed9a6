/*
 * Wraps the Base UI select in the look of the app. `Select` holds the state, `SelectTrigger` and
 * `SelectValue` form the closed field, and `SelectContent` shows the options in a portal, between
 * two arrows for scrolling. The trigger borrows its look from the input, and the list and its
 * items borrow theirs from the dropdown menu.
 */
import { Select as BaseSelect } from '@base-ui/react/select'
import { Check, ChevronDown, ChevronUp } from 'lucide-react'
import type { Styled } from './as-child.ts'
import { cn } from './cn.ts'
import { dropdownMenuItemBaseClassName, dropdownMenuPanelClassName } from './dropdown-menu.tsx'
import { fieldClassName } from './input.tsx'
import type { Placement } from './placement.ts'

/**
 * Leaves out `multiple`, so the value is a single one, and replaces the callback with one whose
 * value type doesn't add null.
 */
interface SelectProps<Value> extends Omit<BaseSelect.Root.Props<Value>, 'onValueChange' | 'multiple'> {
  onValueChange?: (value: Value, details: BaseSelect.Root.ChangeEventDetails) => void
}

/**
 * A list from which the user chooses one value. The choice can't be cleared, so `onValueChange` is never called with
 * null.
 */
export function Select<Value = string>({ onValueChange, ...props }: SelectProps<Value>) {
  return (
    <BaseSelect.Root<Value>
      onValueChange={(value, details) => {
        // Only null is held back. Other falsy values, such as 0 or an empty string, still reach
        // the caller.
        if (value !== null) onValueChange?.(value, details)
      }}
      {...props}
    />
  )
}

/**
 * Shared with the multi-select, so that both fields look the same. The small size depends on the
 * attribute `data-size="sm"`, so an element with these classes must set it.
 */
export const selectTriggerClassName = `${fieldClassName} flex h-8 w-full items-center justify-between gap-2 px-3 data-[size=sm]:h-7 data-[size=sm]:px-2.5 data-[size=sm]:text-label data-placeholder:text-ink-faint`

export function SelectTrigger({
  size = 'default',
  className,
  children,
  ...props
}: Styled<BaseSelect.Trigger.Props> & { size?: 'default' | 'sm' }) {
  return (
    <BaseSelect.Trigger
      data-slot="select-trigger"
      data-size={size}
      className={cn(selectTriggerClassName, className)}
      {...props}
    >
      {children}
      <BaseSelect.Icon>
        <ChevronDown className="size-3.5 text-ink-faint" />
      </BaseSelect.Icon>
    </BaseSelect.Trigger>
  )
}

export function SelectValue({ className, ...props }: Styled<BaseSelect.Value.Props>) {
  return <BaseSelect.Value data-slot="select-value" className={cn('truncate', className)} {...props} />
}

interface SelectContentProps extends Styled<BaseSelect.Popup.Props>, Placement {
  /** `popper` opens the list below the trigger. `item-aligned` places the selected item over the trigger. */
  position?: 'popper' | 'item-aligned'
}

/**
 * The arrows lie above the options and need an opaque background. Their height equals the scroll
 * padding of the list, so an option that is scrolled into view isn't left behind an arrow.
 */
const scrollArrowClassName = 'z-10 grid h-6 w-full place-items-center rounded-card bg-raised text-ink-faint'

export function SelectContent({
  position = 'popper',
  side = 'bottom',
  align = 'start',
  sideOffset = 4,
  alignOffset,
  anchor,
  container,
  className,
  children,
  ...props
}: SelectContentProps) {
  // The list is at least as wide as its anchor, but never narrower than 9rem: a 6rem trigger gets
  // a 9rem list, and a 20rem trigger a 20rem list. With `item-aligned`, the list lies over the
  // trigger and the opening animation is left out.
  return (
    <BaseSelect.Portal container={container}>
      <BaseSelect.Positioner
        {...{ side, align, sideOffset, alignOffset, anchor }}
        alignItemWithTrigger={position === 'item-aligned'}
        className="isolate z-50 outline-none"
      >
        <BaseSelect.Popup
          data-slot="select-content"
          className={cn(
            dropdownMenuPanelClassName,
            'flex min-w-[max(9rem,var(--anchor-width))] origin-(--transform-origin) flex-col p-0',
            position === 'popper' && 'animate-open',
            className,
          )}
          {...props}
        >
          <BaseSelect.ScrollUpArrow data-slot="select-scroll-up" className={cn(scrollArrowClassName, 'top-0')}>
            <ChevronUp className="size-3.5" />
          </BaseSelect.ScrollUpArrow>
          <BaseSelect.List className="max-h-(--available-height) min-h-0 scroll-py-6 overflow-y-auto p-1">
            {children}
          </BaseSelect.List>
          <BaseSelect.ScrollDownArrow data-slot="select-scroll-down" className={cn(scrollArrowClassName, 'bottom-0')}>
            <ChevronDown className="size-3.5" />
          </BaseSelect.ScrollDownArrow>
        </BaseSelect.Popup>
      </BaseSelect.Positioner>
    </BaseSelect.Portal>
  )
}

export function SelectItem({ className, children, ...props }: Styled<BaseSelect.Item.Props>) {
  // Base UI renders the indicator only for the selected option, so the tick needs no condition
  // here.
  return (
    <BaseSelect.Item
      data-slot="select-item"
      className={cn(dropdownMenuItemBaseClassName, 'data-highlighted:bg-hover', className)}
      {...props}
    >
      <BaseSelect.ItemText className="min-w-0 truncate">{children}</BaseSelect.ItemText>
      <BaseSelect.ItemIndicator className="ml-auto pl-2">
        <Check className="text-pen!" />
      </BaseSelect.ItemIndicator>
    </BaseSelect.Item>
  )
}
