import { type ErrorComponentProps, Navigate } from '@tanstack/react-router'
import { Button } from '../ui/button.tsx'

/** Stands in for a screen that failed to draw. The rest of the window goes on working. */
export function PageProblem({ reset }: ErrorComponentProps) {
  return (
    <div
      role="alert"
      className="grid min-h-full flex-1 place-content-center justify-items-center gap-4 p-8 text-center"
    >
      <p className="text-lead text-ink-soft">This page could not be shown.</p>
      <Button variant="outline" onClick={reset}>
        Try again
      </Button>
    </div>
  )
}

/** An address without a page comes from an old link at most, so it leads home. */
export function PageNotFound() {
  return <Navigate to="/home" replace />
}
