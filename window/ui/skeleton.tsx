/*
 * Draws an animated bar as a placeholder, which `className` can resize.
 */
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

export function Skeleton({ className, ...props }: ComponentProps<'div'>) {
  return <div data-slot="skeleton" className={cn('h-3 animate-wait rounded-control bg-hover', className)} {...props} />
}
