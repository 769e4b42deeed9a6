import type { ReactNode } from 'react'
import { AppLogo } from '../ui/app-logo.tsx'
import { Spinner } from '../ui/spinner.tsx'

interface UpdateScreenProps {
  title: string
  /** What is being done at the moment. Null if nothing is. */
  progress: string | null
  /** Shown instead of `progress`. */
  error?: string | null | undefined
  note: string | null
  /** Buttons below the text. */
  children?: ReactNode
}

/** Shown while an update of the program or the journal must be completed before the journal can be used. */
export function UpdateScreen({ title, progress, error, note, children }: UpdateScreenProps) {
  return (
    <main aria-live="polite" className="w-(--container-form) max-w-full pb-16">
      <AppLogo className="size-10" />
      <h1 className="mt-7 font-book text-h1 text-ink">{title}</h1>
      {progress && (
        <p className="mt-4 flex gap-3 text-lead text-ink-soft">
          <Spinner role="presentation" aria-hidden className="mt-1" />
          <span className="text-balance tabular-nums">{progress}</span>
        </p>
      )}
      {error && <p className="mt-4 text-balance text-lead text-ink-soft">{error}</p>}
      {note && <p className="mt-8 border-t border-line pt-5 text-ui text-ink-soft">{note}</p>}
      {children && <div className="mt-5 flex gap-2">{children}</div>}
    </main>
  )
}
