/**
 * The state of an open reflection: its messages, the reply that is being written, and its settings.
 *
 * The main process writes the reply, whether or not a view is open. After each step it sends a snapshot of the reply to
 * all views. A view that opens later requests the latest snapshot.
 */

import { type QueryClient, useQueryClient } from '@tanstack/react-query'
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { ReflectionCitation } from '#shared/citations.ts'
import { DEFAULT_REFLECT_REASONING_EFFORT, type ReflectReasoningEffort } from '#shared/models.ts'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import { addCachedMessage, refreshChats, useReflectionMessages } from '../../data/chats.ts'
import { queryKeys } from '../../data/query-keys.ts'
import { chatMessagesRepository, type ReflectionMessageRecord } from '../../data/repositories.ts'
import { readLastUsedReasoningEffort } from '../chat-preferences.ts'
import { NO_REPLY_MESSAGE, PROMPT_NOT_SAVED_MESSAGE, toChatErrorMessage } from './chat-error-messages.ts'
import { type ChatViewMessage, PENDING_REPLY_ID, toChatViewMessages } from './chat-messages.ts'
import { startReply } from './start-reply.ts'
import { useStoredChatSettings } from './use-stored-chat-settings.ts'

export type ChatSessionStatus = 'idle' | 'submitted' | 'streaming'

export interface ChatSessionError {
  message: string
  /** The id of the stored prompt that got no reply. Undefined if the error isn't about a stored prompt. */
  userMessageId?: string
}

interface ReplyState {
  status: ChatSessionStatus
  /** Empty until the reply is complete. */
  content: string
  citations: ReflectionCitation[]
}

const noReply: ReplyState = { status: 'idle', content: '', citations: [] }
const submittedReply: ReplyState = { ...noReply, status: 'submitted' }

export type ChatSession = ReturnType<typeof useChatSession>

export function useChatSession(chatId: string) {
  const cache = useQueryClient()
  const { reply, setReply, isAnswering } = useReplyState()
  const [error, setError] = useState<ChatSessionError | null>(null)
  const [reasoningEffort, setReasoningEffort] = useState<ReflectReasoningEffort>(
    () => readLastUsedReasoningEffort() ?? DEFAULT_REFLECT_REASONING_EFFORT,
  )
  const showError = useCallback((reason: unknown) => setError({ message: toChatErrorMessage(reason) }), [])
  const { settings, chat } = useStoredChatSettings(chatId, { reasoningEffort, setReasoningEffort, onError: showError })
  const messageQuery = useReflectionMessages(chatId)
  const [isHistoryLoaded, setHistoryLoaded] = useState(false)
  if (!isHistoryLoaded && !messageQuery.isPending && !messageQuery.isFetching) setHistoryLoaded(true)
  const { model, journalMemoryEnabled } = settings

  const lastEndedStreamId = useRef<string>(undefined)
  const applySnapshot = useCallback(
    (snapshot: ReflectionTurnSnapshot) => {
      const { streamId, status, content, citations } = snapshot
      if (status === 'submitted' || status === 'streaming') {
        setError(null)
        return setReply({ status, content, citations })
      }
      if (status !== 'error') void refreshChats(cache)
      // The last snapshot is sent again when the reflection has got a title. By then, the next reply may have started.
      if (lastEndedStreamId.current === streamId) return
      lastEndedStreamId.current = streamId
      cacheStoredReply(cache, snapshot)
      setReply(noReply)
      setError(status === 'error' ? toSessionError(snapshot) : null)
    },
    [cache, chatId, setReply],
  )

  useTurnSnapshots(chatId, applySnapshot)

  const requestReply = useCallback(
    async (messageId: string, effort = reasoningEffort) => {
      setError(null)
      setReply(submittedReply)
      try {
        applySnapshot(await startReply({ chatId, messageId, model, reasoningEffort: effort, journalMemoryEnabled }))
      } catch (reason) {
        setReply(noReply)
        setError({ message: toChatErrorMessage(reason), userMessageId: messageId })
      }
    },
    [applySnapshot, chatId, model, reasoningEffort, journalMemoryEnabled, setReply],
  )

  /** Starts the reply to a stored prompt, unless another reply is being written. */
  const startEntryTurn = useCallback(
    async (messageId: string, effort?: ReflectReasoningEffort) => {
      if (!isAnswering()) await requestReply(messageId, effort)
    },
    [requestReply, isAnswering],
  )

  /**
   * Stores a prompt and starts its reply. Returns true if the prompt was stored, even if its reply can't be started.
   */
  const sendMessage = useCallback(
    async (text: string): Promise<boolean> => {
      const content = text.trim()
      if (!content || isAnswering()) return false
      setError(null)
      setReply(submittedReply)
      let prompt: ReflectionMessageRecord
      try {
        prompt = await chatMessagesRepository.append({ reflectionId: chatId, role: 'user', content, model })
      } catch {
        setReply(noReply)
        setError({ message: PROMPT_NOT_SAVED_MESSAGE })
        return false
      }
      addCachedMessage(cache, prompt)
      void refreshChats(cache)
      await requestReply(prompt.id)
      return true
    },
    [cache, chatId, model, requestReply, setReply, isAnswering],
  )

  const unansweredId = error?.userMessageId
  const retryLastMessage = useMemo(
    () => (unansweredId ? () => void startEntryTurn(unansweredId) : undefined),
    [unansweredId, startEntryTurn],
  )

  const storedMessages = useMemo(() => toChatViewMessages(messageQuery.data ?? []), [messageQuery.data])
  const messages = useMemo(() => {
    // A complete reply is in `storedMessages` one render before `reply` becomes idle. It must not be shown twice.
    const isReplyMissing = reply.status !== 'idle' && storedMessages.at(-1)?.role === 'user'
    return isReplyMissing ? [...storedMessages, toPendingMessage(reply, model)] : storedMessages
  }, [storedMessages, reply, model])

  return {
    messages,
    status: reply.status,
    error,
    settings,
    sendMessage,
    startEntryTurn,
    /** Undefined unless a stored prompt got no reply. A prompt that wasn't stored is still in the composer. */
    retryLastMessage,
    stop: useCallback(() => void reflect.abortTurn(chatId).catch(() => {}), [chatId]),
    clearError: useCallback(() => setError(null), []),
    isLoading: chat.isPending || messageQuery.isPending,
    /** True until all messages have been loaded once. A long reflection is loaded in parts, beginning at its end. */
    isLoadingHistory: !isHistoryLoaded,
    /** Whether the reflection could not be loaded. The user can't send prompts then. */
    hasLoadError: (chat.isError && !chat.data) || (messageQuery.isError && !messageQuery.data),
    reload: () => {
      void chat.refetch()
      void messageQuery.refetch()
    },
  }
}

/** Contains the reply that is being written. `isAnswering` returns whether there is one. */
function useReplyState() {
  const [reply, setRenderedReply] = useState(noReply)
  // The state only changes with the next render. A second click may come before that, so `isAnswering` reads this ref.
  const latestReply = useRef(noReply)
  const setReply = useCallback((nextReply: ReplyState) => {
    const { status, content } = latestReply.current
    // Most snapshots only report progress that isn't shown, so they don't need a new render.
    if (status === nextReply.status && content === nextReply.content) return
    latestReply.current = nextReply
    setRenderedReply(nextReply)
  }, [])
  const isAnswering = useCallback(() => latestReply.current.status !== 'idle', [])
  return { reply, setReply, isAnswering }
}

/**
 * Calls `onSnapshot` with the latest snapshot of the reflection's reply, and then with each new one. The latest
 * snapshot is ignored if a new one arrives before it.
 */
function useTurnSnapshots(chatId: string, onSnapshot: (snapshot: ReflectionTurnSnapshot) => void): void {
  useEffect(() => {
    let isMounted = true
    let hasNewSnapshot = false
    const unsubscribe = reflect.onTurnUpdate(chatId, (snapshot) => {
      hasNewSnapshot = true
      onSnapshot(snapshot)
    })
    reflect.getTurn(chatId).then(
      (latestSnapshot) => {
        if (latestSnapshot && isMounted && !hasNewSnapshot) onSnapshot(latestSnapshot)
      },
      () => {},
    )
    return () => {
      isMounted = false
      unsubscribe()
    }
  }, [chatId, onSnapshot])
}

/**
 * Adds the stored reply to the cached messages, after its prompt. If the prompt isn't the last cached message, loads
 * all messages again.
 */
function cacheStoredReply(cache: QueryClient, snapshot: ReflectionTurnSnapshot): void {
  const { reflectionId, triggerUserMessageId, assistantMessage } = snapshot
  if (!assistantMessage) return
  const queryKey = queryKeys.reflections.messages(reflectionId)
  const cachedMessages = cache.getQueryData<ReflectionMessageRecord[]>(queryKey)
  if (cachedMessages?.some(({ id }) => id === assistantMessage.id)) return

  const isPromptLast = cachedMessages?.at(-1)?.id === triggerUserMessageId
  if (isPromptLast) {
    const { reflectionId: reflection_id, ...message } = assistantMessage
    addCachedMessage(cache, { ...message, reflection_id, message_kind: 'message' })
  } else void cache.invalidateQueries({ queryKey })
}

/** Returns the error for the user. Only the text about a reflection that is too long comes from the main process. */
function toSessionError({ error }: ReflectionTurnSnapshot): ChatSessionError | null {
  if (!error) return null
  const message = error.code === 'context_too_large' ? error.message : NO_REPLY_MESSAGE
  return { message, userMessageId: error.userMessageId }
}

function toPendingMessage({ content, citations }: ReplyState, model: string): ChatViewMessage {
  return {
    id: PENDING_REPLY_ID,
    role: 'assistant',
    messageKind: 'message',
    content,
    citations,
    model,
    updatedAt: null,
    pending: true,
  }
}
