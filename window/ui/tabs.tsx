/*
 * Wraps the Base UI tabs in two looks. `TabsList` takes the variant and shares it through a
 * context, so the triggers inside it find their classes without a prop of their own. The panels
 * don't depend on the variant. The vertical layout follows the `data-orientation` attribute, which
 * Base UI sets from the orientation of the root.
 */
import { Tabs as BaseTabs } from '@base-ui/react/tabs'
import { createContext, useContext } from 'react'
import type { Styled } from './as-child.ts'
import { cn } from './cn.ts'

/**
 * `default` looks like pills, and is meant for filters. `line` underlines the selected tab, and is meant for the parts
 * of a page.
 */
type TabsVariant = 'default' | 'line'

const VariantContext = createContext<TabsVariant>('default')

export function Tabs({ className, ...props }: Styled<BaseTabs.Root.Props>) {
  return (
    <BaseTabs.Root
      data-slot="tabs"
      className={cn('flex flex-col gap-4 data-[orientation=vertical]:flex-row', className)}
      {...props}
    />
  )
}

/**
 * Gives the layout classes of the list to elements that aren't a Base UI list. Such an element
 * must set `data-orientation` itself to get the vertical layout. The argument can be left out
 * completely.
 */
export function tabsListVariants({
  variant = 'default',
  className,
}: {
  variant?: TabsVariant
  className?: string
} = {}) {
  return cn(
    'flex data-[orientation=vertical]:flex-col',
    variant === 'line' ? 'gap-5 data-[orientation=vertical]:gap-0.5' : 'gap-1',
    className,
  )
}

export function TabsList({
  variant = 'default',
  className,
  ...props
}: Styled<BaseTabs.List.Props> & { variant?: TabsVariant }) {
  return (
    <VariantContext value={variant}>
      <BaseTabs.List
        data-slot="tabs-list"
        data-variant={variant}
        className={tabsListVariants({ variant, className })}
        {...props}
      />
    </VariantContext>
  )
}

/**
 * In the `line` variant, the mark is an `after` element placed relative to the tab. It lies along
 * the bottom of a horizontal tab and along the left of a vertical one, and gets its colour only
 * while the tab is selected.
 */
const triggers = {
  default:
    'h-7 rounded-full px-3 text-label text-ink-soft hover:bg-hover aria-selected:bg-pen-wash aria-selected:font-medium aria-selected:text-link',
  line: cn(
    'relative h-9 rounded-mark text-ui text-ink-faint hover:text-ink aria-selected:font-medium aria-selected:text-ink',
    'after:absolute after:rounded-full aria-selected:after:bg-pen',
    'data-[orientation=horizontal]:after:inset-x-0 data-[orientation=horizontal]:after:-bottom-px data-[orientation=horizontal]:after:h-0.5',
    'data-[orientation=vertical]:px-2.5 data-[orientation=vertical]:text-left data-[orientation=vertical]:after:-left-0.5 data-[orientation=vertical]:after:inset-y-2.5 data-[orientation=vertical]:after:w-0.5',
  ),
}

export function TabsTrigger({ className, ...props }: Styled<BaseTabs.Tab.Props>) {
  return (
    <BaseTabs.Tab
      data-slot="tabs-trigger"
      className={cn(
        'inline-flex items-center gap-1.5 whitespace-nowrap transition-colors select-none data-disabled:pointer-events-none data-disabled:opacity-45',
        triggers[useContext(VariantContext)],
        className,
      )}
      {...props}
    />
  )
}

export function TabsContent({ className, ...props }: Styled<BaseTabs.Panel.Props>) {
  return <BaseTabs.Panel data-slot="tabs-content" className={cn('min-w-0 flex-1', className)} {...props} />
}
