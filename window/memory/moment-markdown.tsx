import { createContext, type ReactNode, useContext } from 'react'
import Markdown, { type Components } from 'react-markdown'
import { SourceLinkButton } from '../chat/source-links.tsx'
import { threadDisplayName } from '../data/threads.ts'
import { markdownParts, markdownPlugins, WebLink } from '../ui/markdown-parts.tsx'
import { classifyMomentThreadLink, type LinkedThread } from './moment-links.ts'

interface ThreadLinks {
  linkedThreads: LinkedThread[]
  onOpenThread: (threadId: string) => void
  /** A link can name several threads; the element is the link. */
  onChooseThreads: (threads: LinkedThread[], anchor: HTMLElement) => void
}

const ThreadLinksContext = createContext<ThreadLinks | null>(null)

// Always the same ones: a link that was replaced by another in the meantime could not get the focus back.
const components: Components = {
  a: ({ href = '', children }) => <MomentLink href={href}>{children}</MomentLink>,
  ...markdownParts,
}

/** The text of a moment. Nothing in it can load anything: an image shows only its name, and HTML is text. */
export function MomentMarkdown({ markdown, ...links }: ThreadLinks & { markdown: string | null }) {
  return (
    <ThreadLinksContext value={links}>
      <div className="flow font-book text-write text-ink wrap-anywhere">
        <Markdown remarkPlugins={markdownPlugins} components={components}>
          {markdown}
        </Markdown>
      </div>
    </ThreadLinksContext>
  )
}

function MomentLink({ href, children }: { href: string; children: ReactNode }) {
  const { linkedThreads = [], onOpenThread, onChooseThreads } = useContext(ThreadLinksContext) ?? {}
  const link = classifyMomentThreadLink(href, linkedThreads)
  const words = (typeof children === 'string' && children.trim()) || 'reference'
  switch (link.kind) {
    case 'thread':
      return (
        <SourceLinkButton
          kind="thread"
          label={`${words}: open thread ${threadDisplayName(link.thread)}`}
          onOpen={() => onOpenThread?.(link.thread.id)}
        >
          {children}
        </SourceLinkButton>
      )
    case 'group':
      return (
        <SourceLinkButton
          kind="thread"
          label={`${words}: choose related thread from ${link.threads.map(threadDisplayName).join(', ')}`}
          onOpen={({ currentTarget }) => onChooseThreads?.(link.threads, currentTarget)}
        >
          {children}
        </SourceLinkButton>
      )
    case 'external':
      return <WebLink href={href}>{children}</WebLink>
    case 'inactive':
      return children
  }
}
