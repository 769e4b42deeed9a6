/** Renders the Markdown of prompts, replies and chapters. Links to entries, moments and threads open them. */

import { createContext, memo, type ReactNode, useContext, useMemo } from 'react'
import Markdown, { type Components } from 'react-markdown'
import type { ReflectionCitation } from '#shared/citations.ts'
import { parseReflectionContextHref, REFLECTION_CONTEXT_LINK_PREFIX } from '#shared/reflection-context-links.ts'
import { markdownComponents, markdownPlugins, paragraphPlugins, WebLink } from '../../ui/markdown-components.tsx'
import { SourceLink, useOpenSource } from '../source-links.tsx'
import {
  CITATION_LINK_PREFIX,
  citationMarkersToLinks,
  citationSourceTarget,
  parseLegacyMomentLink,
  urlAfterLinkText,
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
      {!isCitation && urlAfterLinkText(href, children)}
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

// Create these objects only once. With new functions in each render, React would replace the links in the page, and a
// dialog that was opened by a link couldn't return the focus to it.
const replyComponents: Components = {
  ...markdownComponents,
  a: ({ href, children }) => <CitationLink href={href}>{children}</CitationLink>,
}
const promptComponents: Components = {
  ...markdownComponents,
  a: ({ href, children }) => <PromptLink href={href}>{children}</PromptLink>,
}
const inlineComponents: Components = { a: replyComponents.a, p: ({ children }) => children }

interface CitedContent {
  content: string
  citations: ReflectionCitation[]
}

/**
 * Compares the ids of the citations, because a reply gets a new array with the same citations when it is stored.
 * Without this comparison, the whole reply would be rendered again.
 */
function hasSameContent(previous: CitedContent, next: CitedContent): boolean {
  if (previous.content !== next.content) return false
  return (
    previous.citations === next.citations || joinCitationIds(previous.citations) === joinCitationIds(next.citations)
  )
}

const joinCitationIds = (citations: ReflectionCitation[]) => citations.map(({ key, id }) => `${key} ${id}`).join()

export const ReplyMarkdown = memo(function ReplyMarkdown({ content, citations }: CitedContent) {
  return (
    <div className="flow max-w-read text-read text-ink text-pretty wrap-anywhere">
      <CitedMarkdown content={content} citations={citations}>
        {(text) => (
          <Markdown remarkPlugins={markdownPlugins} components={replyComponents}>
            {text}
          </Markdown>
        )}
      </CitedMarkdown>
    </div>
  )
}, hasSameContent)

/** Renders a single paragraph without the surrounding `<p>`. */
export const InlineCitationMarkdown = memo(function InlineCitationMarkdown({ content, citations }: CitedContent) {
  return (
    <CitedMarkdown content={content} citations={citations}>
      {(text) => (
        <Markdown
          remarkPlugins={paragraphPlugins}
          allowedElements={['p', 'a', 'strong', 'em']}
          unwrapDisallowed
          components={inlineComponents}
        >
          {text}
        </Markdown>
      )}
    </CitedMarkdown>
  )
})

function CitedMarkdown({ content, citations, children }: CitedContent & { children: (text: string) => ReactNode }) {
  const citationByKey = useMemo(() => new Map(citations.map((citation) => [citation.key, citation])), [citations])
  return (
    <CitationsContext value={citationByKey}>{children(citationMarkersToLinks(content, citations))}</CitationsContext>
  )
}

const allowedPromptElements = ['p', 'a', 'strong', 'em', 'br', 'h1', 'h2', 'h3', 'ul', 'ol', 'li', 'input']

export const PromptMarkdown = memo(function PromptMarkdown({ content }: { content: string }) {
  return (
    <Markdown
      remarkPlugins={markdownPlugins}
      allowedElements={allowedPromptElements}
      unwrapDisallowed
      components={promptComponents}
    >
      {content}
    </Markdown>
  )
})
