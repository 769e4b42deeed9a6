import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

export function Kbd({ className, ...props }: ComponentProps<'kbd'>) {
  return (
    <kbd
      data-slot="kbd"
      className={cn('pointer-events-none font-ui text-note tracking-wide text-ink-faint select-none', className)}
      {...props}
    />
  )
}
