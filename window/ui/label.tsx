import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

export function Label({ className, ...props }: ComponentProps<'label'>) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the caller sets `htmlFor`, or puts the control inside.
    <label data-slot="label" className={cn('text-label font-medium text-ink', className)} {...props} />
  )
}
