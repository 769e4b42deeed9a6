import { type ErrorComponentProps, Navigate } from '@tanstack/react-router'
import { Button } from '../ui/button.tsx'

/** Shown instead of a page that has thrown an error while rendering. The rest of the window keeps working. */
export function PageError({ reset }: ErrorComponentProps) {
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

/** Redirects unknown URLs to the home page. They can only come from old links. */
export function PageNotFound() {
  return <Navigate to="/home" replace />
}
