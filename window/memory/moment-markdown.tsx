import { createContext, type ReactNode, useContext } from 'react'
import Markdown, { type Components } from 'react-markdown'
import { SourceLinkButton } from '../chat/source-links.tsx'
import { threadDisplayName } from '../data/threads.ts'
import { markdownComponents, markdownPlugins, WebLink } from '../ui/markdown-components.tsx'
import { classifyMomentThreadLink, type LinkedThread } from './moment-links.ts'

interface ThreadLinks {
  linkedThreads: LinkedThread[]
  onOpenThread: (threadId: string) => void
  /** Called when the user clicks a link that names several threads. `anchor` is the link. */
  onChooseThreads: (threads: LinkedThread[], anchor: HTMLElement) => void
}

const ThreadLinksContext = createContext<ThreadLinks | null>(null)

// Created only once. If each render created new components, React would replace the links, and a link that was replaced
// while a dialog was open couldn't get the focus back.
const components: Components = {
  a: ({ href = '', children }) => <MomentLink href={href}>{children}</MomentLink>,
  ...markdownComponents,
}

/**
 * Renders the text of a moment. It never loads anything from the internet: images are replaced by their alternative
 * text, and HTML is shown as text.
 */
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
  const linkLabel = threadLinkLabel(children)
  switch (link.kind) {
    case 'thread':
      return (
        <SourceLinkButton
          kind="thread"
          label={`${linkLabel}: open thread ${threadDisplayName(link.thread)}`}
          onOpen={() => onOpenThread?.(link.thread.id)}
        >
          {children}
        </SourceLinkButton>
      )
    case 'group':
      return (
        <SourceLinkButton
          kind="thread"
          label={`${linkLabel}: choose related thread from ${link.threads.map(threadDisplayName).join(', ')}`}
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

/** Returns the text of a link for its accessible label, or "reference" if the link contains more than plain text. */
function threadLinkLabel(children: ReactNode): string {
  return (typeof children === 'string' && children.trim()) || 'reference'
}
