import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

export const fieldClassName =
  'rounded-control border border-line bg-well text-ui text-ink transition-colors outline-offset-0 hover:border-field aria-invalid:border-danger disabled:pointer-events-none disabled:opacity-45'

export function Input({ className, ...props }: ComponentProps<'input'>) {
  return (
    <input
      data-slot="input"
      dir="auto"
      className={cn(
        fieldClassName,
        'h-9 w-full px-3 text-left placeholder-shown:text-ellipsis focus:bg-raised',
        className,
      )}
      {...props}
    />
  )
}
