import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

const variants = {
  default: 'bg-warning-wash [&>svg]:text-warning',
  destructive: 'bg-danger-wash [&>svg]:text-danger',
}

/**
 * A message beside the thing that it is about. Use `default` (amber) if something isn't possible now, and `destructive`
 * (red) if it has failed. The first child may be an icon.
 */
export function Alert({
  variant = 'default',
  className,
  ...props
}: ComponentProps<'div'> & { variant?: keyof typeof variants }) {
  return (
    <div
      data-slot="alert"
      data-variant={variant}
      role="alert"
      className={cn('flex gap-3 rounded-card px-4 py-3 text-ui text-ink [&>svg]:mt-0.5', variants[variant], className)}
      {...props}
    />
  )
}

export function AlertDescription({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="alert-description" className={cn('min-w-0 flex-1', className)} {...props} />
}
