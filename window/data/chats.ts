/**
 * Reads and changes reflections, the user's conversations with the AI. The code of the user interface also calls them
 * chats.
 */

import { type QueryClient, skipToken, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import type { ReflectionAttention } from '#shared/chats.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'
import { chatMessagesRepository, chatsRepository, type ReflectionMessageRecord } from './repositories.ts'

const { reflections, entryReflections, pinned } = queryKeys

export const chatDisplayName = (chat: { name: string | null }) => chat.name?.trim() || 'New chat'

/** Reads a reflection. The data is null if it doesn't exist or was deleted. */
export function useChat(chatId: string | undefined) {
  return useQuery({
    ...queryPresets.localDetailQuery,
    queryKey: reflections.byId(chatId ?? ''),
    queryFn: chatId ? () => chatsRepository.getById(chatId) : skipToken,
  })
}

/**
 * The number of messages in the first request, and in each later one. The first request is small, so that a reflection
 * appears quickly. The later ones are limited too, because too many messages at once would block the screen for a
 * moment.
 */
const FIRST_PAGE_SIZE = 24
const NEXT_PAGE_SIZE = 60

/**
 * Reads all messages of a reflection, sorted from oldest to newest. The newest ones are loaded first, and shown while
 * the others are still loading.
 */
export function useReflectionMessages(chatId: string) {
  const cache = useQueryClient()
  const queryKey = reflections.messages(chatId)
  const showFirstMessages = (messages: ReflectionMessageRecord[]) => {
    if (!cache.getQueryData(queryKey)) cache.setQueryData(queryKey, messages)
  }
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey,
    queryFn: ({ signal }) => fetchAllMessages(chatId, signal, showFirstMessages),
    staleTime: 0,
    refetchOnMount: 'always',
    structuralSharing: (cached, loaded) =>
      reuseCachedMessages(cached as ReflectionMessageRecord[], loaded as ReflectionMessageRecord[]),
  })
}

/**
 * Fetches all messages, the newest ones first. After each request except the last, calls `onProgress` with all messages
 * that have been fetched so far.
 */
async function fetchAllMessages(
  chatId: string,
  signal: AbortSignal,
  onProgress: (messages: ReflectionMessageRecord[]) => void,
): Promise<ReflectionMessageRecord[]> {
  let messages: ReflectionMessageRecord[] = []
  while (true) {
    const oldestId = messages[0]?.id
    const limit = oldestId ? NEXT_PAGE_SIZE : FIRST_PAGE_SIZE
    const olderMessages = await chatMessagesRepository.listByReflectionId(chatId, { before: oldestId, limit })
    messages = [...olderMessages, ...messages]
    const isComplete = olderMessages.length < limit
    if (isComplete || signal.aborted) return messages
    onProgress(messages)
  }
}

/**
 * Returns the loaded messages. Those that haven't changed are replaced by the cached objects, so that they aren't
 * rendered again.
 */
function reuseCachedMessages(cached: ReflectionMessageRecord[] | undefined, loaded: ReflectionMessageRecord[]) {
  const cachedById = new Map(cached?.map((message) => [message.id, message]))
  const messages = loaded.map((message) => {
    const cachedMessage = cachedById.get(message.id)
    return cachedMessage?.updated_at === message.updated_at ? cachedMessage : message
  })
  const isUnchanged = cached?.length === loaded.length && cached.every((message, index) => message === messages[index])
  return isUnchanged ? cached : messages
}

/**
 * Adds a stored message to the cache, so that it is shown at once. If the messages are being loaded at that moment, the
 * result wouldn't contain the new message, so loading starts again.
 */
export function addCachedMessage(cache: QueryClient, message: ReflectionMessageRecord): void {
  const queryKey = reflections.messages(message.reflection_id)
  const isLoading = cache.isFetching({ queryKey }) > 0
  if (isLoading) void cache.cancelQueries({ queryKey })
  cache.setQueryData<ReflectionMessageRecord[]>(queryKey, (messages) => {
    const isCached = messages?.some(({ id }) => id === message.id)
    return !messages || isCached ? messages : [...messages, message]
  })
  const isListIncomplete = isLoading || !cache.getQueryData(queryKey)
  if (isListIncomplete) void cache.invalidateQueries({ queryKey })
}

/** Reads which reply of a reflection the user hasn't seen yet. The data is null if there is none. */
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
    mutationFn: (reply: { reflectionId: string; assistantMessageId: string }) => reflect.acknowledgeAttention(reply),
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

/** Stores a new reflection with its first prompt. The reply is requested later. */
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

/** Deletes a reflection. If the AI is still writing a reply in it, the main process stops that reply. */
export function useDeleteChat() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: ({ id }: { id: string }) => chatsRepository.delete(id),
    onSuccess: (_result, { id }) => {
      for (const queryKey of [reflections.byId(id), reflections.messages(id), reflections.attention(id)]) {
        cache.removeQueries({ queryKey, exact: true })
      }
    },
    onSettled: () => void refreshChats(cache),
  })
}

/**
 * Refreshes all lists that show reflections. Call this after each change of a reflection. Messages aren't read again:
 * they never change, and the open chat adds new ones itself.
 */
export async function refreshChats(cache: QueryClient): Promise<void> {
  const chatListKeys = [reflections.root(), entryReflections.root(), pinned.root()]
  await Promise.all(chatListKeys.map((queryKey) => cache.invalidateQueries({ queryKey })))
}
