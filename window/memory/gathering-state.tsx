import type { ReactNode } from 'react'
import { NotFoundState } from '../ui/empty.tsx'
import { Spinner } from '../ui/spinner.tsx'

/** Most things are there before anyone could read this, so it comes late. */
export function GatheringState({ children }: { children: ReactNode }) {
  return (
    <div
      role="status"
      className="flex flex-1 items-center justify-center gap-2.5 text-ui text-ink-soft transition-opacity delay-300 starting:opacity-0"
    >
      <Spinner role="presentation" aria-hidden /> {children}
    </div>
  )
}

/** In the middle of what would have shown the thing. */
export function MissingState(texts: { title: string; description: string }) {
  return (
    <div className="grid flex-1 place-items-center">
      <NotFoundState {...texts} />
    </div>
  )
}
