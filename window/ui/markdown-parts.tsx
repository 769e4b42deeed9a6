/** How parts of a text look that came from an AI or from elsewhere. Nothing in it loads anything or leads astray. */

import type { ReactNode } from 'react'
import type { Components } from 'react-markdown'

export const markdownParts: Components = {
  img: ({ alt }) => alt && <span className="text-ink-faint">{alt}</span>,
  table: ({ children }) => (
    <div className="overflow-x-auto wrap-normal">
      <table>{children}</table>
    </div>
  ),
}

/** The program opens it in the system's browser, where it trusts the address. What is no web address stays plain words. */
export function WebLink({ href, children }: { href: string; children: ReactNode }) {
  if (!isHttpLink(href)) return children
  return (
    <a href={href} target="_blank" rel="noreferrer noopener">
      {children}
    </a>
  )
}

export function isHttpLink(href: string): boolean {
  return URL.canParse(href) && ['http:', 'https:'].includes(new URL(href).protocol)
}
