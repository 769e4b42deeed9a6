import type { ReactNode } from 'react'
import { Button } from '../ui/button.tsx'
import { backendConfig } from './session/backend-client.ts'

export const websiteUrl = (path: `/${string}`) => backendConfig.website.url + path

/** A link within a text. It opens in the system's browser. */
export function ExternalLink({ url, children }: { url: string; children: ReactNode }) {
  return (
    <Button variant="link" onClick={() => openInBrowser(url)}>
      {children}
    </Button>
  )
}

export function openInBrowser(url: string): void {
  // Ignore errors. The main process logs URLs that it refuses to open, and the user couldn't do anything about them.
  globalThis.shellAPI?.openExternal?.(url).catch(() => {})
}
