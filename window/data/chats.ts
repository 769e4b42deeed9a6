/** Reflections as the window reads and changes them. */
import { type QueryClient, skipToken, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import type { ChatListItem, ChatRecord, ReflectionAttention } from '#shared/chats.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'
import { chatMessagesRepository, chatsRepository, type ReflectionMessageRecord } from './repositories.ts'

const { reflections, entryReflections, pinned } = queryKeys

/** The last one spoken in first. */
export function useChats() {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: reflections.list(),
    queryFn: () => chatsRepository.list(),
    staleTime: 30_000,
  })
}

/** What the cached list knows of a reflection. */
export function useChatFromList(chatId: string | undefined) {
  const { data: items = [] } = useChats()
  return { items, activeReflection: items.find(({ id }) => id === chatId) }
}

export const chatDisplayName = (chat: { name: string | null } | undefined) => chat?.name?.trim() || 'New chat'

export function useChat(chatId: string) {
  return useQuery({
    ...queryPresets.localDetailQuery,
    queryKey: reflections.byId(chatId),
    queryFn: () => chatsRepository.getById(chatId),
  })
}

/** In the order in which they were said. */
export function useReflectionMessages(chatId: string) {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: reflections.messages(chatId),
    queryFn: () => chatMessagesRepository.listByReflectionId(chatId),
    staleTime: 0,
    refetchOnMount: 'always',
  })
}

/** Shows a stored message at once. A reading under way has not seen it, and gives way. */
export function addCachedMessage(cache: QueryClient, message: ReflectionMessageRecord): void {
  const queryKey = reflections.messages(message.reflection_id)
  const isKnown = ({ id }: ReflectionMessageRecord) => id === message.id
  void cache.cancelQueries({ queryKey })
  cache.setQueryData<ReflectionMessageRecord[]>(queryKey, (messages) =>
    messages?.some(isKnown) ? messages : messages && [...messages, message],
  )
  if (!cache.getQueryData(queryKey)) void cache.invalidateQueries({ queryKey })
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
      const attentionKey = reflections.attention(reflectionId)
      if (acknowledged) {
        cache.setQueryData<ReflectionAttention | null>(attentionKey, (attention) =>
          attention?.assistantMessageId === assistantMessageId ? null : attention,
        )
        changeListedChats(cache, (chats) =>
          chats.map((chat) =>
            chat.id === reflectionId && chat.unseen_assistant_message_id === assistantMessageId
              ? { ...chat, unseen_assistant_message_id: null }
              : chat,
          ),
        )
      }
      void cache.invalidateQueries({ queryKey: attentionKey })
      void cache.invalidateQueries({ queryKey: reflections.list() })
    },
  })
}

export function useCreateChat() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: chatsRepository.create,
    onSuccess: (chat) => {
      cache.setQueryData(reflections.byId(chat.id), chat)
      cache.setQueryData(reflections.messages(chat.id), [])
      putChatFirst(cache, chat)
      void cache.invalidateQueries({ queryKey: reflections.list() })
    },
  })
}

/** Shows a new reflection in the list before that is read again. */
export function putChatFirst(cache: QueryClient, chat: Omit<ChatListItem, 'preview' | 'unseen_assistant_message_id'>) {
  const { id, name, model, persona_id, updated_at } = chat
  const item = { id, name, model, persona_id, updated_at, preview: null, unseen_assistant_message_id: null }
  cache.setQueryData<ChatListItem[]>(reflections.list(), (chats = []) =>
    chats.some((listed) => listed.id === id) ? chats : [item, ...chats],
  )
}

export function useRenameChat() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: ({ id, name }: { id: string; name: string }) => chatsRepository.rename(id, { name }),
    onSuccess: (_chat, { id }) => {
      const outdated = [reflections.list(), reflections.byId(id), entryReflections.root(), pinned.root()]
      for (const queryKey of outdated) void cache.invalidateQueries({ queryKey })
    },
  })
}

/** A running reply ends with its reflection. */
export function useDeleteChat() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: async ({ id }: { id: string }) => {
      const chat = await chatsRepository.getById(id)
      await chatsRepository.delete(id)
      return chat
    },
    onSuccess: async (chat, { id }) => {
      await cache.cancelQueries({ queryKey: reflections.list() })
      changeListedChats(cache, (chats) => chats.filter((listed) => listed.id !== id))
      for (const queryKey of [reflections.byId(id), reflections.messages(id), reflections.attention(id)]) {
        cache.removeQueries({ queryKey, exact: true })
      }
      if (chat?.entry_id) void cache.invalidateQueries({ queryKey: entryReflections.byEntry(chat.entry_id) })
    },
    onSettled: () => {
      for (const queryKey of [reflections.list(), pinned.root()]) void cache.invalidateQueries({ queryKey })
    },
  })
}

function changeListedChats(cache: QueryClient, change: (chats: ChatListItem[]) => ChatListItem[]): void {
  cache.setQueryData<ChatListItem[]>(reflections.list(), (chats) => chats && change(chats))
}

/** Reads again whatever shows a reflection, once something was said in it. */
export function refreshChat(cache: QueryClient, chatId: string): void {
  const entryId = cache.getQueryData<ChatRecord | null>(reflections.byId(chatId))?.entry_id
  const outdated = [reflections.messages(chatId), reflections.list(), reflections.byId(chatId), pinned.root()]
  if (entryId) outdated.push(entryReflections.byEntry(entryId))
  for (const queryKey of outdated) void cache.invalidateQueries({ queryKey })
}
