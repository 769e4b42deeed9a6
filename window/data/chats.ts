/** Reflections as the window reads and changes them. */

import { type QueryClient, skipToken, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import type { ReflectionAttention } from '#shared/chats.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'
import { chatMessagesRepository, chatsRepository, type ReflectionMessageRecord } from './repositories.ts'

const { reflections, entryReflections, pinned } = queryKeys

export const chatDisplayName = (chat: { name: string | null }) => chat.name?.trim() || 'New chat'

/** Null for one that is not there, or no longer. */
export function useChat(chatId: string | undefined) {
  return useQuery({
    ...queryPresets.localDetailQuery,
    queryKey: reflections.byId(chatId ?? ''),
    queryFn: chatId ? () => chatsRepository.getById(chatId) : skipToken,
  })
}

/** The end of a reflection, and as many messages as cross the bridge at once without holding up a picture. */
const FIRST_PAGE = 24
const NEXT_PAGE = 60

/** In the order in which they were said. Of a long reflection the end is there first. */
export function useReflectionMessages(chatId: string) {
  const cache = useQueryClient()
  const queryKey = reflections.messages(chatId)
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey,
    queryFn: async ({ signal }) => {
      let messages: ReflectionMessageRecord[] = []
      for (;;) {
        const before = messages[0]?.id
        const limit = before ? NEXT_PAGE : FIRST_PAGE
        const page = await chatMessagesRepository.listByReflectionId(chatId, { before, limit })
        messages = [...page, ...messages]
        if (page.length < limit || signal.aborted) return messages
        if (!cache.getQueryData(queryKey)) cache.setQueryData(queryKey, messages)
      }
    },
    staleTime: 0,
    refetchOnMount: 'always',
    structuralSharing: (known, read) =>
      keepKnown(known as ReflectionMessageRecord[], read as ReflectionMessageRecord[]),
  })
}

/** Nobody edits a message, so one that is known stays the same object and is not drawn again. */
function keepKnown(known: ReflectionMessageRecord[] | undefined, read: ReflectionMessageRecord[]) {
  const byId = new Map(known?.map((message) => [message.id, message]))
  const messages = read.map((message) => {
    const same = byId.get(message.id)
    return same?.updated_at === message.updated_at ? same : message
  })
  const isSame = known?.length === read.length && known.every((message, index) => message === messages[index])
  return isSame ? known : messages
}

/** Shows a stored message at once. A reading under way has not seen it, and begins anew. */
export function addCachedMessage(cache: QueryClient, message: ReflectionMessageRecord): void {
  const queryKey = reflections.messages(message.reflection_id)
  const isReading = cache.isFetching({ queryKey }) > 0
  if (isReading) void cache.cancelQueries({ queryKey })
  cache.setQueryData<ReflectionMessageRecord[]>(queryKey, (messages) =>
    messages?.some(({ id }) => id === message.id) ? messages : messages && [...messages, message],
  )
  if (isReading || !cache.getQueryData(queryKey)) void cache.invalidateQueries({ queryKey })
}

/** The answer that the user has not seen yet, or null. */
export function useReflectionAttention(chatId: string | undefined) {
  return useQuery({
    ...queryPresets.localStatusQuery,
    queryKey: reflections.attention(chatId ?? ''),
    queryFn: chatId ? () => reflect.getAttention(chatId) : skipToken,
  })
}

export function useAcknowledgeAttention() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: (answer: { reflectionId: string; assistantMessageId: string }) => reflect.acknowledgeAttention(answer),
    retry: 2,
    onSuccess: ({ acknowledged }, { reflectionId, assistantMessageId }) => {
      const queryKey = reflections.attention(reflectionId)
      if (acknowledged) {
        cache.setQueryData<ReflectionAttention | null>(queryKey, (attention) =>
          attention?.assistantMessageId === assistantMessageId ? null : attention,
        )
      }
      void cache.invalidateQueries({ queryKey })
    },
  })
}

/** Stores a reflection together with its first prompt, which then waits for its answer. */
export function useCreateChat() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: chatsRepository.create,
    onSuccess: ({ chat, prompt }) => {
      cache.setQueryData(reflections.byId(chat.id), chat)
      cache.setQueryData(reflections.messages(chat.id), [prompt])
      void refreshChats(cache)
    },
  })
}

export function useRenameChat() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: ({ id, name }: { id: string; name: string }) => chatsRepository.rename(id, { name }),
    onSuccess: () => void refreshChats(cache),
  })
}

/** A running reply ends with its reflection. */
export function useDeleteChat() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: ({ id }: { id: string }) => chatsRepository.delete(id),
    onSuccess: (_answer, { id }) => {
      for (const queryKey of [reflections.byId(id), reflections.messages(id), reflections.attention(id)]) {
        cache.removeQueries({ queryKey, exact: true })
      }
    },
    onSettled: () => void refreshChats(cache),
  })
}

/**
 * Reads again whatever tells of reflections, after any change of one. What was said in them is not among it, since that only
 * grows, and each view adds to it by itself.
 */
export async function refreshChats(cache: QueryClient): Promise<void> {
  const outdated = [reflections.root(), entryReflections.root(), pinned.root()]
  await Promise.all(outdated.map((queryKey) => cache.invalidateQueries({ queryKey })))
}
