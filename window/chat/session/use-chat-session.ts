/** The state of an open reflection: its messages, the reply that is being written, and its settings. */

import { useCallback, useMemo, useState } from 'react'
import { useReflectionMessages } from '../../data/chats.ts'
import { useHasBeenTrue } from '../../state/use-has-been-true.ts'
import { toChatErrorMessage } from './chat-error-messages.ts'
import { type ChatViewMessage, PENDING_REPLY_ID, toChatViewMessages } from './chat-messages.ts'
import { type ChatSessionError, type ReplyState, useReplies } from './use-replies.ts'
import { useStoredChatSettings } from './use-stored-chat-settings.ts'

export type ChatSession = ReturnType<typeof useChatSession>

export function useChatSession(chatId: string) {
  const [error, setError] = useState<ChatSessionError | null>(null)
  const showError = useCallback((reason: unknown) => setError({ message: toChatErrorMessage(reason) }), [])
  const { settings, chat } = useStoredChatSettings(chatId, showError)
  const { messageQuery, storedMessages, isLoadingHistory } = useStoredMessages(chatId)
  const { reply, sendMessage, startEntryTurn } = useReplies(chatId, settings, setError)

  const { model } = settings
  const messages = useMemo(() => addPendingReply(storedMessages, reply, model), [storedMessages, reply, model])

  const unansweredId = error?.userMessageId
  const retryLastMessage = useMemo(
    () => (unansweredId ? () => void startEntryTurn(unansweredId) : undefined),
    [unansweredId, startEntryTurn],
  )

  return {
    messages,
    status: reply.status,
    error,
    settings,
    sendMessage,
    startEntryTurn,
    /**
     * Only defined if a stored prompt got no reply. It isn't needed for a prompt that could not be stored, because the
     * user can send that again from the composer.
     */
    retryLastMessage,
    stop: useCallback(() => void reflect.abortTurn(chatId).catch(() => {}), [chatId]),
    clearError: useCallback(() => setError(null), []),
    isLoading: chat.isPending || messageQuery.isPending,
    isLoadingHistory,
    /** Whether the reflection could not be loaded. The user can't send prompts then. */
    hasLoadError: (chat.isError && !chat.data) || (messageQuery.isError && !messageQuery.data),
    reload: () => {
      void chat.refetch()
      void messageQuery.refetch()
    },
  }
}

/**
 * Loads the messages of a reflection. A long reflection is loaded in parts, beginning at its end. `isLoadingHistory` is
 * true until all messages have been loaded once.
 */
function useStoredMessages(chatId: string) {
  const messageQuery = useReflectionMessages(chatId)
  const storedMessages = useMemo(() => toChatViewMessages(messageQuery.data ?? []), [messageQuery.data])
  const hasLoadedOnce = useHasBeenTrue(!messageQuery.isPending && !messageQuery.isFetching)
  return { messageQuery, storedMessages, isLoadingHistory: !hasLoadedOnce }
}

function addPendingReply(storedMessages: ChatViewMessage[], reply: ReplyState, model: string): ChatViewMessage[] {
  // A complete reply is in `storedMessages` one render before `reply` becomes idle. It must not be shown twice.
  const isReplyMissing = reply.status !== 'idle' && storedMessages.at(-1)?.role === 'user'
  if (!isReplyMissing) return storedMessages
  const pendingMessage: ChatViewMessage = {
    id: PENDING_REPLY_ID,
    role: 'assistant',
    messageKind: 'message',
    content: reply.content,
    citations: reply.citations,
    model,
    updatedAt: null,
    pending: true,
  }
  return [...storedMessages, pendingMessage]
}
