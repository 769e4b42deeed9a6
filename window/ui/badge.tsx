/*
 * Renders a small rounded label as a `<span>`, or as the caller's own element through `asChild` or
 * `render`. `variant` selects the colours.
 */
import { useRender } from '@base-ui/react/use-render'
import { type AsChildProps, resolveAsChild } from './as-child.ts'
import { cn } from './cn.ts'

const variants = {
  default: 'bg-pen text-on-pen',
  secondary: 'bg-press text-ink',
  destructive: 'bg-danger-wash text-danger',
  outline: 'border border-field text-ink',
  muted: 'bg-hover text-ink-soft',
  info: 'bg-pen-wash text-link',
}

export function Badge({
  variant = 'default',
  className,
  ...props
}: useRender.ComponentProps<'span'> & AsChildProps & { variant?: keyof typeof variants }) {
  // `useRender` takes `render` and `ref` separately from the attributes. With `asChild`, `render`
  // is the child element, which then receives the badge's attributes and classes.
  const { render, ref, ...elementProps } = resolveAsChild(props)
  return useRender({
    render,
    ref,
    defaultTagName: 'span',
    props: {
      'data-slot': 'badge',
      'data-variant': variant,
      className: cn(
        'inline-flex h-5 shrink-0 items-center gap-1 whitespace-nowrap rounded-full px-2 text-note font-medium [&_svg]:size-3',
        variants[variant],
        className,
      ),
      ...elementProps,
    },
  })
}
