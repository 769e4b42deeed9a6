/**
 * Shows Markdown from the AI or the journal. The Markdown can't load images from the internet, and its links can only
 * open websites.
 */

import type { ReactNode } from 'react'
import type { Components, Options } from 'react-markdown'
import { markdownSyntaxExtensions, markdownTreeExtensions } from '#shared/markdown/parse-markdown.ts'

/** Makes `react-markdown` parse texts with the same rules as the rest of the program. */
export const markdownPlugins = createParserPlugin(markdownSyntaxExtensions)

/**
 * For texts that are a single paragraph. Lists are switched off, because "24. Dezember" and "- 5 °C" would become
 * lists.
 */
export const paragraphPlugins = createParserPlugin([...markdownSyntaxExtensions, { disable: { null: ['list'] } }])

function createParserPlugin(syntaxExtensions: typeof markdownSyntaxExtensions): NonNullable<Options['remarkPlugins']> {
  const parserOptions = { micromarkExtensions: syntaxExtensions, fromMarkdownExtensions: markdownTreeExtensions }
  return [
    function () {
      Object.assign(this.data(), parserOptions)
    },
  ]
}

export const markdownComponents: Components = {
  img: ({ alt }) => alt && <span className="text-ink-faint">{alt}</span>,
  // In Hebrew and Arabic lists, the bullets and numbers are on the right.
  ul: ({ node: _, ...props }) => <ul dir="auto" {...props} />,
  ol: ({ node: _, ...props }) => <ol dir="auto" {...props} />,
  table: ({ children }) => (
    <div className="overflow-x-auto wrap-normal">
      <table>{children}</table>
    </div>
  ),
}

/** A link that opens in the user's own browser. If `href` isn't a web address, only the text is shown. */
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
