import type { ReactNode } from 'react'

/** Will remind of older days that were never finished. */
export function StaleDraftsToastProvider({ children }: { children: ReactNode }) {
  return children
}
