/*
 * Draws a rotating quarter arc over a faint circle. Both use `currentColor`, so a text colour
 * class recolours them, and a passed `aria-label` replaces "Loading".
 */
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

export function Spinner({ className, ...props }: ComponentProps<'svg'>) {
  return (
    <svg
      data-slot="spinner"
      role="status"
      aria-label="Loading"
      viewBox="0 0 16 16"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.6"
      strokeLinecap="round"
      className={cn('size-4 shrink-0 animate-spin text-ink-faint', className)}
      {...props}
    >
      <circle cx="8" cy="8" r="6.4" opacity=".22" />
      <path d="M8 1.6a6.4 6.4 0 0 1 6.4 6.4" />
    </svg>
  )
}
