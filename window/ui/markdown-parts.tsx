/** How parts of a text look that came from an AI or from elsewhere. Nothing in it loads anything or leads astray. */

import type { ReactNode } from 'react'
import type { Components, Options } from 'react-markdown'
import { markdownSyntax, markdownTree } from '#shared/markdown/read-markdown.ts'

/** Has such a text read as everywhere in the program. */
export const markdownPlugins = readWith(...markdownSyntax)

/** For a single paragraph, in which "24. Dezember" or "- 5 °C" begins no list. */
export const paragraphPlugins = readWith(...markdownSyntax, { disable: { null: ['list'] } })

function readWith(...micromarkExtensions: typeof markdownSyntax): NonNullable<Options['remarkPlugins']> {
  return [
    function () {
      Object.assign(this.data(), { micromarkExtensions, fromMarkdownExtensions: markdownTree })
    },
  ]
}

export const markdownParts: Components = {
  img: ({ alt }) => alt && <span className="text-ink-faint">{alt}</span>,
  // Their marks stand where the script begins.
  ul: ({ node: _, ...props }) => <ul dir="auto" {...props} />,
  ol: ({ node: _, ...props }) => <ol dir="auto" {...props} />,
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
