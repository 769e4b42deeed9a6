/*
 * Draws the logo as an inline SVG, filled with `currentColor`. A text colour class therefore sets
 * its colour, with `text-pen` as the default.
 */
import type { ComponentProps } from 'react'
import { cn } from './cn.ts'

/** Orvale's logo. It has the colour of the text. */
export function AppLogo({ className, ...props }: ComponentProps<'svg'>) {
  // Screen readers announce the drawing as one labelled image. A caller's properties come last and
  // can replace the label.
  return (
    <svg
      data-slot="mark"
      role="img"
      aria-label="Orvale logo"
      viewBox="0 0 24 24"
      fill="currentColor"
      className={cn('size-8 shrink-0 text-pen', className)}
      {...props}
    >
      <path d="M1.66 15.76A11 11 0 0 1 7.53 1.95Q5.98 9.44 1.66 15.76Z" />
      <path d="M1.66 15.76Q8.7 10.02 10.47 1.11A11 11 0 0 1 16.82 2.11Q11.97 11.97 1.66 15.76Z" />
      <path d="M1.66 15.76Q13.85 14.75 19.36 3.83A11 11 0 0 1 22.67 9.34Q14.1 18.85 1.66 15.76Z" />
      <path d="M1.66 15.76Q13.68 22.61 22.99 12.38A11 11 0 0 1 1.66 15.76Z" />
    </svg>
  )
}
