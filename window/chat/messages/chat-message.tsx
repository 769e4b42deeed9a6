import { ChevronDown, Undo2 } from 'lucide-react'
import { memo, useMemo, useState } from 'react'
import type { ReflectionCitation } from '#shared/citations.ts'
import { stripReflectionContextLinks } from '#shared/reflection-context-links.ts'
import { cn } from '../../ui/cn.ts'
import { Spinner } from '../../ui/spinner.tsx'
import { replyCopyText } from './citation-links.ts'
import { CopyMessageButton, MessageActionButton, MessageActions } from './message-actions.tsx'
import { PromptMarkdown, ReplyMarkdown } from './message-markdown.tsx'

const LONG_PROMPT_CHARACTERS = 640
const LONG_PROMPT_LINES = 8

interface ChatMessageProps {
  id: string
  role: 'user' | 'assistant'
  content: string
  citations: ReflectionCitation[]
  pending?: boolean | undefined
  onCopy: (text: string) => Promise<void>
  onRewind?: ((id: string) => void) | undefined
}

/** A prompt or a reply. It is only rendered again when it changes, which keeps long reflections fast. */
export const ChatMessage = memo(function ChatMessage({ role, citations, ...message }: ChatMessageProps) {
  return role === 'user' ? <UserPromptBubble {...message} /> : <Reply citations={citations} {...message} />
})

/** The text of a reply, or "Thinking…" while there is none. */
function Reply({ content, citations, pending, onCopy }: Omit<ChatMessageProps, 'id' | 'role' | 'onRewind'>) {
  if (!content) {
    return (
      pending && (
        <p role="status" className="flex items-center gap-2 text-read text-ink-soft">
          <Spinner role="presentation" aria-hidden />
          Thinking…
        </p>
      )
    )
  }
  return (
    <div className="group/message">
      <ReplyMarkdown content={content} citations={citations} />
      <MessageActions align="start">
        {!pending && <CopyMessageButton content={() => replyCopyText(content, citations)} onCopy={onCopy} />}
      </MessageActions>
    </div>
  )
}

function UserPromptBubble({ id, content, onCopy, onRewind }: Omit<ChatMessageProps, 'role' | 'citations'>) {
  const text = useMemo(() => stripReflectionContextLinks(content), [content])
  const isLong = text.length > LONG_PROMPT_CHARACTERS || text.split(/\r\n|\r|\n/).length > LONG_PROMPT_LINES
  const [isExpanded, setExpanded] = useState(false)
  const bodyId = `reflection-prompt-${id}`
  return (
    <div className="group/message flex flex-col items-end">
      <div className="max-w-[80%] rounded-sheet bg-desk px-4 py-2.5 text-read text-ink @max-lg:max-w-[88%]">
        <div id={bodyId} className={cn('flow wrap-anywhere', isLong && !isExpanded && 'line-clamp-8')}>
          <PromptMarkdown content={content} />
        </div>
        {isLong && (
          <button
            type="button"
            aria-expanded={isExpanded}
            aria-controls={bodyId}
            onClick={() => setExpanded(!isExpanded)}
            className="mt-1.5 flex items-center gap-1 rounded-mark text-label font-medium text-ink-soft transition-colors hover:text-ink"
          >
            {isExpanded ? 'Show less' : 'Show more'}
            <ChevronDown className={cn('size-3.5 transition-transform', isExpanded && 'rotate-180')} />
          </button>
        )}
      </div>
      <MessageActions align="end">
        {onRewind && <MessageActionButton label="Rewind to here" icon={Undo2} onClick={() => onRewind(id)} />}
        <CopyMessageButton content={() => text} onCopy={onCopy} />
      </MessageActions>
    </div>
  )
}
