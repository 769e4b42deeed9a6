import { memo } from 'react'
import { cn } from '../../ui/cn.ts'
import { ChatMessage } from '../messages/chat-message.tsx'
import { MessageList } from '../scroller/message-list.tsx'
import type { MessageScroller } from '../scroller/message-scroller.ts'
import type { ChatViewMessage } from '../session/chat-messages.ts'
import type { ChatSessionError } from '../session/use-replies.ts'
import { ChatErrorBanner } from './chat-error-banner.tsx'

interface ConversationMessagesProps {
  messages: ChatViewMessage[]
  scroller: MessageScroller
  startAt: string | undefined
  isBusy: boolean
  rowClassName: string
  /** Why a prompt got no reply. It is shown below that prompt. */
  sessionError: ChatSessionError | null
  onRetry: (() => void) | undefined
  onDismiss: () => void
  /** The id of the prompt that the user can take back and edit. */
  rewindableId: string | undefined
  onRewind: (messageId: string) => void
  /**
   * An error that happened while the user was editing the last prompt, for example because it could not be sent again.
   */
  composerError: string | null
  onComposerRetry: (() => void) | undefined
  onComposerErrorDismiss: () => void
}

/** The messages with their errors. `memo` keeps them from being rendered again with each key press in the composer. */
export const ConversationMessages = memo(function ConversationMessages(props: ConversationMessagesProps) {
  const { messages, sessionError, rewindableId, onRewind } = props
  const isPromptVisible = messages.some(({ id }) => id === sessionError?.userMessageId)
  const sessionErrorBanner = sessionError && (
    <ChatErrorBanner message={sessionError.message} onRetry={props.onRetry} onDismiss={props.onDismiss} />
  )
  const hasFooter = Boolean((sessionError && !isPromptVisible) || props.composerError)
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
            {!isPromptVisible && sessionErrorBanner}
            {props.composerError && (
              <ChatErrorBanner
                message={props.composerError}
                onRetry={props.onComposerRetry}
                onDismiss={props.onComposerRetry ? undefined : props.onComposerErrorDismiss}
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
          {id === sessionError?.userMessageId && sessionErrorBanner}
        </>
      )}
    </MessageList>
  )
})

const copyText = (text: string) => navigator.clipboard.writeText(text)
