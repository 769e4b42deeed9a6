import type { ReactNode } from 'react'
import { TitleBar } from './title-bar/title-bar.tsx'

/**
 * The layout of all screens outside the open journal, such as the sign-in. The content is centred below the title bar.
 * With `fullBleed`, it fills the whole window instead, and must provide its own scrolling.
 */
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
