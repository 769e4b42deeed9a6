import type { ReactNode } from 'react'
import { TitleBar } from './title-bar/title-bar.tsx'

/** The frame of every screen outside the open journal. A `fullBleed` screen fills it and scrolls by itself. */
export function FullScreenFrame({ fullBleed = false, children }: { fullBleed?: boolean; children: ReactNode }) {
  if (fullBleed) {
    return (
      <div className="relative flex h-screen flex-col bg-page">
        <TitleBar hideBreadcrumb hideNavigation overlay transparent />
        <div className="min-h-0 flex-1 overflow-hidden">{children}</div>
      </div>
    )
  }
  return (
    <div className="flex h-screen flex-col bg-page">
      <TitleBar hideBreadcrumb />
      <div className="flex min-h-0 flex-1 overflow-y-auto p-6">
        <div className="m-auto">{children}</div>
      </div>
    </div>
  )
}
