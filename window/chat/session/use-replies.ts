/**
 * Sends prompts and follows their replies. The main process creates the replies, even if no view of the reflection is
 * open. Whenever a reply changes, the main process sends a snapshot of its current state to all views.
 */

import { type QueryClient, useQueryClient } from '@tanstack/react-query'
import { useCallback, useEffect, useRef, useState } from 'react'
import type { ReflectionCitation } from '#shared/citations.ts'
import type { ReflectReasoningEffort } from '#shared/models.ts'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import { addCachedMessage, refreshChats } from '../../data/chats.ts'
import { queryKeys } from '../../data/query-keys.ts'
import { chatMessagesRepository, type ReflectionMessageRecord } from '../../data/repositories.ts'
import type { ChatSettings } from '../chat-settings.ts'
import { NO_REPLY_MESSAGE, PROMPT_NOT_SAVED_MESSAGE, toChatErrorMessage } from './chat-error-messages.ts'
import { followReply } from './follow-reply.ts'
import { startReply } from './start-reply.ts'

export type ChatSessionStatus = 'idle' | 'submitted' | 'streaming'

export interface ChatSessionError {
  message: string
  /** The id of the stored prompt that got no reply. Undefined if the error isn't about a stored prompt. */
  userMessageId?: string
}

type SetError = (error: ChatSessionError | null) => void

export interface ReplyState {
  status: ChatSessionStatus
  /** Empty until the reply is complete. */
  content: string
  citations: ReflectionCitation[]
}

const noReply: ReplyState = { status: 'idle', content: '', citations: [] }
const submittedReply: ReplyState = { ...noReply, status: 'submitted' }

export function useReplies(chatId: string, settings: ChatSettings, setError: SetError) {
  const cache = useQueryClient()
  const { reply, setReply, isAnswering, applySnapshot } = useRunningReply(chatId, setError)
  const { model, reasoningEffort, journalMemoryEnabled } = settings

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
    [applySnapshot, chatId, model, reasoningEffort, journalMemoryEnabled, setReply, setError],
  )

  /** Starts the reply to a stored prompt, unless another reply is being written. */
  const startEntryTurn = useCallback(
    async (messageId: string, effort?: ReflectReasoningEffort) => {
      if (!isAnswering()) await requestReply(messageId, effort)
    },
    [requestReply, isAnswering],
  )

  /** Stores a prompt and starts its reply. Returns whether the prompt was stored. */
  const sendMessage = useCallback(
    async (text: string): Promise<boolean> => {
      const content = text.trim()
      if (!content || isAnswering()) return false
      setError(null)
      setReply(submittedReply)
      const newMessage = { reflectionId: chatId, role: 'user', content, model } as const
      const prompt = await chatMessagesRepository.append(newMessage).catch(() => null)
      if (!prompt) {
        setReply(noReply)
        setError({ message: PROMPT_NOT_SAVED_MESSAGE })
        return false
      }
      addCachedMessage(cache, prompt)
      void refreshChats(cache)
      await requestReply(prompt.id)
      return true
    },
    [cache, chatId, model, requestReply, setReply, isAnswering, setError],
  )

  return { reply, startEntryTurn, sendMessage }
}

/** Follows the reply that is being written. When it ends, shows the stored reply or an error. */
function useRunningReply(chatId: string, setError: SetError) {
  const cache = useQueryClient()
  const { reply, setReply, isAnswering } = useReplyState()
  const lastEndedStreamId = useRef<string>(undefined)

  const showEndedReply = useCallback(
    (snapshot: ReflectionTurnSnapshot) => {
      // The last update of a reply arrives again when the reflection has got a title. Ignore it then, because the next
      // reply may already have started.
      const hasAlreadyEnded = lastEndedStreamId.current === snapshot.streamId
      if (hasAlreadyEnded) return
      lastEndedStreamId.current = snapshot.streamId
      cacheStoredReply(cache, snapshot)
      setReply(noReply)
      setError(snapshot.status === 'error' ? toSessionError(snapshot) : null)
    },
    [cache, setReply, setError],
  )
  const applySnapshot = useCallback(
    (snapshot: ReflectionTurnSnapshot) => {
      const { status, content, citations } = snapshot
      if (status === 'submitted' || status === 'streaming') {
        setError(null)
        setReply({ status, content, citations })
        return
      }
      if (status !== 'error') void refreshChats(cache)
      showEndedReply(snapshot)
    },
    [cache, showEndedReply, setReply, setError],
  )

  useEffect(
    () => followReply(chatId, (latestSnapshot) => latestSnapshot && applySnapshot(latestSnapshot), applySnapshot),
    [chatId, applySnapshot],
  )
  return { reply, setReply, isAnswering, applySnapshot }
}

/** Contains the reply that is being written. `isAnswering` returns whether there is one. */
function useReplyState() {
  const [reply, setRenderedReply] = useState(noReply)
  // The state only changes with the next render. A second click may come before that, so `isAnswering` reads this ref.
  const latestReply = useRef(noReply)
  const setReply = useCallback((nextReply: ReplyState) => {
    const { status, content } = latestReply.current
    // Most updates of a reply only report progress that isn't shown, so they don't need a new render.
    if (status === nextReply.status && content === nextReply.content) return
    latestReply.current = nextReply
    setRenderedReply(nextReply)
  }, [])
  const isAnswering = useCallback(() => latestReply.current.status !== 'idle', [])
  return { reply, setReply, isAnswering }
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

/**
 * Returns the error to show to the user. If the reflection is too long, the user sees the message from the main
 * process. All other errors get the same general message.
 */
function toSessionError({ error }: ReflectionTurnSnapshot): ChatSessionError | null {
  if (!error) return null
  const message = error.code === 'context_too_large' ? error.message : NO_REPLY_MESSAGE
  return { message, userMessageId: error.userMessageId }
}
