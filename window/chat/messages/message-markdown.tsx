/** The texts of a reflection and of chapters, with what they say about the journal as links into it. */

import { createContext, memo, type ReactNode, useContext, useMemo } from 'react'
import Markdown, { type Components } from 'react-markdown'
import type { ReflectionCitation } from '#shared/citations.ts'
import { parseReflectionContextHref, REFLECTION_CONTEXT_LINK_PREFIX } from '#shared/reflection-context-links.ts'
import { markdownParts, markdownPlugins, paragraphPlugins, WebLink } from '../../ui/markdown-parts.tsx'
import { SourceLink, useOpenSource } from '../source-links.tsx'
import {
  CITATION_LINK_PREFIX,
  citationMarkersToLinks,
  citationSourceTarget,
  parseLegacyMomentLink,
  shownAddress,
} from './citation-links.ts'

export function useOpenCitationSource(): (citation: ReflectionCitation) => void {
  const openSource = useOpenSource()
  return (citation) => {
    const source = citationSourceTarget(citation)
    if (source) openSource(source)
  }
}

const CitationsContext = createContext<ReadonlyMap<string, ReflectionCitation>>(new Map())

function CitationLink({ href = '', children }: { href?: string | undefined; children?: ReactNode }) {
  const citations = useContext(CitationsContext)
  const isCitation = href.startsWith(CITATION_LINK_PREFIX)
  const citation = isCitation ? citations.get(href.slice(CITATION_LINK_PREFIX.length)) : undefined
  const source = citation ? citationSourceTarget(citation) : parseLegacyMomentLink(href)
  if (source) return <SourceLink source={source}>{children}</SourceLink>
  return (
    <>
      {children}
      {!isCitation && shownAddress(href, children)}
    </>
  )
}

function PromptLink({ href = '', children }: { href?: string | undefined; children?: ReactNode }) {
  const source = parseReflectionContextHref(href)
  if (source) {
    return (
      <SourceLink source={source} showIcon>
        {children}
      </SourceLink>
    )
  }
  return href.startsWith(REFLECTION_CONTEXT_LINK_PREFIX) ? children : <WebLink href={href}>{children}</WebLink>
}

// Always the same ones: a link that was replaced by another in the meantime could not get the focus back.
const replyParts: Components = {
  ...markdownParts,
  a: ({ href, children }) => <CitationLink href={href}>{children}</CitationLink>,
}
const promptParts: Components = {
  ...markdownParts,
  a: ({ href, children }) => <PromptLink href={href}>{children}</PromptLink>,
}
const inlineParts: Components = { a: replyParts.a, p: ({ children }) => children }

interface CitedText {
  content: string
  citations: ReflectionCitation[]
}

/** The stored reply has the words of the running one, and need not be read again. */
function isSameText(one: CitedText, other: CitedText): boolean {
  const keysOf = ({ citations }: CitedText) => citations.map(({ key, id }) => `${key} ${id}`).join()
  return one.content === other.content && (one.citations === other.citations || keysOf(one) === keysOf(other))
}

export const ReplyMarkdown = memo(function ReplyMarkdown({ content, citations }: CitedText) {
  return (
    <div className="flow max-w-read text-read text-ink text-pretty wrap-anywhere">
      <CitedMarkdown content={content} citations={citations}>
        {(text) => (
          <Markdown remarkPlugins={markdownPlugins} components={replyParts}>
            {text}
          </Markdown>
        )}
      </CitedMarkdown>
    </div>
  )
}, isSameText)

/** One paragraph, without an element of its own. */
export const InlineCitationMarkdown = memo(function InlineCitationMarkdown({ content, citations }: CitedText) {
  return (
    <CitedMarkdown content={content} citations={citations}>
      {(text) => (
        <Markdown
          remarkPlugins={paragraphPlugins}
          allowedElements={['p', 'a', 'strong', 'em']}
          unwrapDisallowed
          components={inlineParts}
        >
          {text}
        </Markdown>
      )}
    </CitedMarkdown>
  )
})

function CitedMarkdown({ content, citations, children }: CitedText & { children: (text: string) => ReactNode }) {
  const byKey = useMemo(() => new Map(citations.map((citation) => [citation.key, citation])), [citations])
  return <CitationsContext value={byKey}>{children(citationMarkersToLinks(content, citations))}</CitationsContext>
}

const promptElements = ['p', 'a', 'strong', 'em', 'br', 'h1', 'h2', 'h3', 'ul', 'ol', 'li', 'input']

export const PromptMarkdown = memo(function PromptMarkdown({ content }: { content: string }) {
  return (
    <Markdown
      remarkPlugins={markdownPlugins}
      allowedElements={promptElements}
      unwrapDisallowed
      components={promptParts}
    >
      {content}
    </Markdown>
  )
})
