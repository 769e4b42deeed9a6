/**
 * One open reflection: what was said in it, the reply that is being written, and how it is answered.
 *
 * The reply itself is written in the main process, whoever looks on. Each view follows it through its snapshots, and picks it
 * up where it is when the view opens.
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
import { NO_ANSWER, NOT_SAVED, toChatErrorMessage } from './chat-failures.ts'
import { type ChatViewMessage, RUNNING_REPLY_ID, toChatViewMessages } from './chat-messages.ts'
import { startReply } from './start-reply.ts'
import { useStoredChatSettings } from './use-stored-chat-settings.ts'

export type ChatSessionStatus = 'idle' | 'submitted' | 'streaming'

export interface ChatSessionError {
  message: string
  /** The prompt that got no answer, when there is one. */
  userMessageId?: string
}

interface Reply {
  status: ChatSessionStatus
  /** Empty until the answer is there, which comes whole. */
  content: string
  citations: ReflectionCitation[]
}

const noReply: Reply = { status: 'idle', content: '', citations: [] }
const awaitedReply: Reply = { ...noReply, status: 'submitted' }

export type ChatSession = ReturnType<typeof useChatSession>

export function useChatSession(chatId: string) {
  const cache = useQueryClient()
  const { reply, setReply, isAnswering } = useReply()
  const [error, setError] = useState<ChatSessionError | null>(null)
  const [reasoningEffort, setReasoningEffort] = useState<ReflectReasoningEffort>(
    () => readLastUsedReasoningEffort() ?? DEFAULT_REFLECT_REASONING_EFFORT,
  )
  const fail = useCallback((failure: unknown) => setError({ message: toChatErrorMessage(failure) }), [])
  const { settings, chat } = useStoredChatSettings(chatId, { reasoningEffort, setReasoningEffort, onFailure: fail })
  const stored = useReflectionMessages(chatId)
  const [isRead, setRead] = useState(false)
  if (!isRead && !stored.isPending && !stored.isFetching) setRead(true)
  const { model, journalMemoryEnabled } = settings

  const endedStreamId = useRef<string>(undefined)
  const apply = useCallback(
    (turn: ReflectionTurnSnapshot) => {
      const { streamId, status, content, citations } = turn
      if (status === 'submitted' || status === 'streaming') {
        setError(null)
        return setReply({ status, content, citations })
      }
      if (status !== 'error') void refreshChats(cache)
      // Told once more when the reflection has a title. By then the next prompt may be on its way.
      if (endedStreamId.current === streamId) return
      endedStreamId.current = streamId
      showAnswer(cache, turn)
      setReply(noReply)
      setError(status === 'error' ? describeFailure(turn) : null)
    },
    [cache, chatId, setReply],
  )

  useFollowedTurn(chatId, apply)

  const startTurn = useCallback(
    async (messageId: string, effort = reasoningEffort) => {
      setError(null)
      setReply(awaitedReply)
      try {
        apply(await startReply({ chatId, messageId, model, reasoningEffort: effort, journalMemoryEnabled }))
      } catch (failure) {
        setReply(noReply)
        setError({ message: toChatErrorMessage(failure), userMessageId: messageId })
      }
    },
    [apply, chatId, model, reasoningEffort, journalMemoryEnabled, setReply],
  )

  /** Starts the reply to a prompt that is already stored. */
  const answer = useCallback(
    async (messageId: string, effort?: ReflectReasoningEffort) => {
      if (!isAnswering()) await startTurn(messageId, effort)
    },
    [startTurn, isAnswering],
  )

  /** True once the prompt is stored, also when nothing answers it. */
  const sendMessage = useCallback(
    async (text: string): Promise<boolean> => {
      const content = text.trim()
      if (!content || isAnswering()) return false
      setError(null)
      setReply(awaitedReply)
      let prompt: ReflectionMessageRecord
      try {
        prompt = await chatMessagesRepository.append({ reflectionId: chatId, role: 'user', content, model })
      } catch {
        setReply(noReply)
        setError({ message: NOT_SAVED })
        return false
      }
      addCachedMessage(cache, prompt)
      void refreshChats(cache)
      await startTurn(prompt.id)
      return true
    },
    [cache, chatId, model, startTurn, setReply, isAnswering],
  )

  const unansweredId = error?.userMessageId
  const retry = useMemo(() => (unansweredId ? () => void answer(unansweredId) : undefined), [unansweredId, answer])

  const said = useMemo(() => toChatViewMessages(stored.data ?? []), [stored.data])
  const messages = useMemo(() => {
    // The list changes a picture before this state does. The answer in it takes the place of the running one.
    const isAwaited = reply.status !== 'idle' && said.at(-1)?.role === 'user'
    return isAwaited ? [...said, toRunningRow(reply, model)] : said
  }, [said, reply, model])

  return {
    messages,
    status: reply.status,
    error,
    settings,
    sendMessage,
    answer,
    /** Only where a stored prompt waits for its answer. One that could not be stored is still in the composer. */
    retry,
    stop: useCallback(() => void reflect.abortTurn(chatId).catch(() => {}), [chatId]),
    clearError: useCallback(() => setError(null), []),
    isLoading: chat.isPending || stored.isPending,
    /** For the first time: the beginning of a long reflection may still be missing. */
    isReading: !isRead,
    /** There is no telling what was said, and so nothing to go on from. */
    isUnreadable: (chat.isError && !chat.data) || (stored.isError && !stored.data),
    reload: () => {
      void chat.refetch()
      void stored.refetch()
    },
  }
}

function useReply() {
  const [reply, draw] = useState(noReply)
  // Known at once: one click may follow another before anything is drawn.
  const latest = useRef(noReply)
  const setReply = useCallback((next: Reply) => {
    const { status, content } = latest.current
    // Most snapshots tell of work that isn't shown.
    if (status === next.status && content === next.content) return
    latest.current = next
    draw(next)
  }, [])
  const isAnswering = useCallback(() => latest.current.status !== 'idle', [])
  return { reply, setReply, isAnswering }
}

/** What runs already is picked up where it is; what comes meanwhile is newer. */
function useFollowedTurn(chatId: string, apply: (turn: ReflectionTurnSnapshot) => void): void {
  useEffect(() => {
    let isCurrent = true
    let hasNews = false
    const stop = reflect.onTurnUpdate(chatId, (turn) => {
      hasNews = true
      apply(turn)
    })
    reflect.getTurn(chatId).then(
      (turn) => isCurrent && !hasNews && turn && apply(turn),
      () => {},
    )
    return () => {
      isCurrent = false
      stop()
    }
  }, [chatId, apply])
}

/** Puts the stored answer behind its question. Where that is no longer the last one, the whole list is read again. */
function showAnswer(cache: QueryClient, turn: ReflectionTurnSnapshot): void {
  const { reflectionId, triggerUserMessageId, assistantMessage } = turn
  const queryKey = queryKeys.reflections.messages(reflectionId)
  const known = cache.getQueryData<ReflectionMessageRecord[]>(queryKey)
  if (!assistantMessage || known?.some(({ id }) => id === assistantMessage.id)) return
  const { reflectionId: reflection_id, ...message } = assistantMessage
  if (known?.at(-1)?.id !== triggerUserMessageId) void cache.invalidateQueries({ queryKey })
  else addCachedMessage(cache, { ...message, reflection_id, message_kind: 'message' })
}

function describeFailure({ error }: ReflectionTurnSnapshot): ChatSessionError | null {
  if (!error) return null
  const { code, message, userMessageId } = error
  return { message: code === 'context_too_large' ? message : NO_ANSWER, userMessageId }
}

function toRunningRow({ content, citations }: Reply, model: string): ChatViewMessage {
  return {
    id: RUNNING_REPLY_ID,
    role: 'assistant',
    messageKind: 'message',
    content,
    citations,
    model,
    updatedAt: null,
    pending: true,
  }
}
