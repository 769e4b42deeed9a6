import { memo } from 'react'
import { cn } from '../../ui/cn.ts'
import { ChatMessage } from '../messages/chat-message.tsx'
import { MessageList } from '../scroller/message-list.tsx'
import type { MessageScroller } from '../scroller/message-scroller.ts'
import type { ChatViewMessage } from '../session/chat-messages.ts'
import type { ChatSessionError } from '../session/use-chat-session.ts'
import { ChatErrorBanner } from './chat-error-banner.tsx'

interface ConversationMessagesProps {
  messages: ChatViewMessage[]
  scroller: MessageScroller
  startAt: string | undefined
  isBusy: boolean
  rowClassName: string
  /** Why a prompt got no answer, with what can be done about it. */
  failure: ChatSessionError | null
  onRetry: (() => void) | undefined
  onDismiss: () => void
  /** The prompt that can be taken back. */
  rewindableId: string | undefined
  onRewind: (messageId: string) => void
  /** Why a prompt could not be written anew. */
  writingFailure: string | null
  onWritingRetry: (() => void) | undefined
  onWritingDismiss: () => void
}

/** Not drawn again for the letters that are typed below it. */
export const ConversationMessages = memo(function ConversationMessages(props: ConversationMessagesProps) {
  const { messages, failure, rewindableId, onRewind } = props
  const isFailureShown = messages.some(({ id }) => id === failure?.userMessageId)
  const failureBanner = failure && (
    <ChatErrorBanner message={failure.message} onRetry={props.onRetry} onDismiss={props.onDismiss} />
  )
  const hasFooter = Boolean((failure && !isFailureShown) || props.writingFailure)
  return (
    <MessageList
      scroller={props.scroller}
      messages={messages}
      startAt={props.startAt}
      isBusy={props.isBusy}
      rowClassName={cn('mx-auto', props.rowClassName)}
      footer={
        hasFooter && (
          <>
            {!isFailureShown && failureBanner}
            {props.writingFailure && (
              <ChatErrorBanner
                message={props.writingFailure}
                onRetry={props.onWritingRetry}
                onDismiss={props.onWritingRetry ? undefined : props.onWritingDismiss}
              />
            )}
          </>
        )
      }
    >
      {({ id, role, content, citations, pending }) => (
        <>
          <ChatMessage
            {...{ id, role, content, citations, pending }}
            onCopy={copyText}
            onRewind={id === rewindableId ? onRewind : undefined}
          />
          {id === failure?.userMessageId && failureBanner}
        </>
      )}
    </MessageList>
  )
})

const copyText = (text: string) => navigator.clipboard.writeText(text)
