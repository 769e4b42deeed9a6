import type { ReactNode } from 'react'
import { Button } from '../ui/button.tsx'
import { backendConfig } from './session/backend-client.ts'

/** Where the product's website explains things. */
export const websitePage = (path: `/${string}`) => backendConfig.website.url + path

/** A link in running text that opens in the system's browser. */
export function ExternalLink({ url, children }: { url: string; children: ReactNode }) {
  return (
    <Button variant="link" onClick={() => openInBrowser(url)}>
      {children}
    </Button>
  )
}

export function openInBrowser(url: string): void {
  // The main process logs an address that it refuses; there is nothing that the user could do about it.
  globalThis.shellAPI?.openExternal?.(url).catch(() => {})
}
