import { getRouteApi, Navigate } from '@tanstack/react-router'
import { useState } from 'react'
import { chatDisplayName, useChat } from '../data/chats.ts'
import { useIsConfirmedMissing } from '../data/confirmed-missing.ts'
import { Spinner } from '../ui/spinner.tsx'
import { ChatConversation, type ChatConversationProps } from './conversation/chat-conversation.tsx'
import { ChatLoadError } from './conversation/chat-load-error.tsx'
import { NewChatScreen } from './new-chat/new-chat-screen.tsx'
import type { UnansweredPrompt } from './session/start-reply.ts'

const route = getRouteApi('/_app/reflect')

/** The page of a reflection. Without an id in the URL, it starts a new one. */
export function ReflectPage() {
  const { id, messageId } = route.useSearch()
  const [firstPrompt, setFirstPrompt] = useState<UnansweredPrompt>()
  return (
    <main className="h-full">
      {id ? (
        <StoredChat
          key={id}
          id={id}
          messageId={messageId}
          firstPrompt={firstPrompt?.chatId === id ? firstPrompt : undefined}
          onFirstPromptStarted={() => setFirstPrompt(undefined)}
        />
      ) : (
        <NewChatScreen onUnanswered={setFirstPrompt} />
      )}
    </main>
  )
}

interface StoredChatProps extends Pick<ChatConversationProps, 'firstPrompt' | 'onFirstPromptStarted'> {
  id: string
  messageId: string | undefined
}

function StoredChat({ id, messageId, ...firstPromptProps }: StoredChatProps) {
  const chat = useChat(id)
  const isDeleted = useIsConfirmedMissing(chat, chat.data === null)
  if (chat.data) {
    return (
      <>
        {/* Only for screen readers, because the title bar already shows the name. */}
        <h1 className="sr-only">{chatDisplayName(chat.data)}</h1>
        <ChatConversation reflectionId={id} initialMessageId={messageId} {...firstPromptProps} />
      </>
    )
  }
  if (isDeleted) return <Navigate to="/reflect" search={{}} replace />
  if (chat.isError) return <ChatLoadError onRetry={() => void chat.refetch()} />
  return <Spinner className="absolute inset-0 m-auto appear-late" />
}
