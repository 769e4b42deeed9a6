/*
 * Builds a navigation trail from plain HTML elements: a `<nav>` with an ordered list of items and
 * separators. The parts share no state, so the caller sets their order and puts a separator
 * between two items.
 */
import { useRender } from '@base-ui/react/use-render'
import { ChevronRight } from 'lucide-react'
import type { ComponentProps } from 'react'
import { type AsChildProps, resolveAsChild } from './as-child.ts'
import { cn } from './cn.ts'

export function Breadcrumb(props: ComponentProps<'nav'>) {
  return <nav data-slot="breadcrumb" aria-label="breadcrumb" {...props} />
}

export function BreadcrumbList({ className, ...props }: ComponentProps<'ol'>) {
  return (
    <ol
      data-slot="breadcrumb-list"
      className={cn('flex min-w-0 items-center gap-1.5 text-label text-ink-faint', className)}
      {...props}
    />
  )
}

/**
 * `dir="auto"` takes the text direction from the item's own text. The last item in the list is
 * darker, so no separator should follow it.
 */
export function BreadcrumbItem({ className, ...props }: ComponentProps<'li'>) {
  return (
    <li data-slot="breadcrumb-item" dir="auto" className={cn('truncate last:text-ink-soft', className)} {...props} />
  )
}

/**
 * Renders an `<a>`, or with `asChild` the caller's element, such as a router link.
 */
export function BreadcrumbLink({ className, ...props }: useRender.ComponentProps<'a'> & AsChildProps) {
  const { render, ref, ...elementProps } = resolveAsChild(props)
  return useRender({
    render,
    ref,
    defaultTagName: 'a',
    props: {
      'data-slot': 'breadcrumb-link',
      className: cn('rounded-mark -outline-offset-2 transition-colors hover:text-ink', className),
      ...elementProps,
    },
  })
}

/**
 * Hidden from screen readers, as it is mere decoration. Children replace the arrow.
 */
export function BreadcrumbSeparator({ className, children, ...props }: ComponentProps<'li'>) {
  return (
    <li
      data-slot="breadcrumb-separator"
      role="presentation"
      aria-hidden
      className={cn('shrink-0 text-ink-ghost', className)}
      {...props}
    >
      {children ?? <ChevronRight className="size-3.5" />}
    </li>
  )
}
