import { useRender } from '@base-ui/react/use-render'
import { type ComponentProps, createContext, useContext } from 'react'
import { type AsChildProps, resolveAsChild } from './as-child.ts'
import { cn } from './cn.ts'

const InGroup = createContext(false)

/** A list of rows with thin lines between them. */
export function ItemGroup({ className, ...props }: ComponentProps<'div'>) {
  return (
    <InGroup value>
      {/* biome-ignore lint/a11y/useSemanticElements: rows may be links or buttons, which `<ul>` doesn't allow. */}
      <div data-slot="item-group" role="list" className={cn('divide-y divide-line', className)} {...props} />
    </InGroup>
  )
}

const variants = {
  default: 'rounded-card border border-transparent px-4',
  outline: 'rounded-card border border-line px-4',
  muted: 'rounded-card bg-hover px-4',
}

const sizes = { default: 'gap-x-8 gap-y-3 py-4', sm: 'gap-x-4 gap-y-2 py-3', xs: 'gap-x-3 gap-y-1.5 py-2' }

interface ItemLook {
  variant?: keyof typeof variants
  size?: keyof typeof sizes
}

export function Item({
  variant = 'default',
  size = 'default',
  className,
  ...props
}: useRender.ComponentProps<'div'> & AsChildProps & ItemLook) {
  const inGroup = useContext(InGroup)
  const { render, ref, ...elementProps } = resolveAsChild(props)
  return useRender({
    render,
    ref,
    props: {
      'data-slot': 'item',
      'data-variant': variant,
      'data-size': size,
      role: inGroup && !render ? 'listitem' : undefined,
      className: cn(
        'flex flex-wrap items-center',
        !(inGroup && variant === 'default') && variants[variant],
        sizes[size],
        className,
      ),
      ...elementProps,
    },
  })
}

export function ItemContent({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="item-content" className={cn('min-w-52 flex-1', className)} {...props} />
}

export function ItemTitle({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="item-title" className={cn('truncate text-ui font-medium text-ink', className)} {...props} />
}

/** Shows at most two lines. The class `line-clamp-none` removes this limit. */
export function ItemDescription({ className, ...props }: ComponentProps<'p'>) {
  return (
    <p
      data-slot="item-description"
      className={cn(
        'mt-0.5 line-clamp-2 text-label text-ink-faint [&_a]:underline [&_a]:underline-offset-4',
        className,
      )}
      {...props}
    />
  )
}

export function ItemActions({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="item-actions" className={cn('flex shrink-0 items-center gap-2', className)} {...props} />
}
