/**
 * Taking back the last prompt to write it anew. The main process keeps what is taken back and the new words; here are the
 * words while they are typed, which reach it one after the other.
 */

import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import type { RewindState } from '#shared/chats.ts'
import type { ReflectModel } from '#shared/models.ts'
import { refreshChats } from '../../data/chats.ts'
import { getDatabaseApi } from '../../data/database-api.ts'
import { queryKeys } from '../../data/query-keys.ts'
import { queryPresets } from '../../data/query-presets.ts'
import { type ReflectionMessageRecord, toReflectionMessage } from '../../data/repositories.ts'

// Shared by all views of a reflection.
/** The last write that is on its way. */
const draftWrites = new Map<string, Promise<void>>()
/** Grows with each change made here, so that an older reading is known as such. */
const generations = new Map<string, number>()

const generationOf = (chatId: string) => generations.get(chatId) ?? 0
const lastWriteOf = (chatId: string) => draftWrites.get(chatId)

const NOT_LOADED = 'The saved rewind could not be loaded.'
const NOT_SAVED = 'Your edited prompt could not be saved. Keep this conversation open and try again.'

export function useChatRewind(chatId: string) {
  const cache = useQueryClient()
  const [error, setError] = useState<string | null>(null)
  const queryKey = queryKeys.reflections.rewind(chatId)

  const query = useQuery({
    ...queryPresets.localStatusQuery,
    queryKey,
    refetchOnMount: 'always',
    queryFn: async () => {
      const generation = generationOf(chatId)
      await lastWriteOf(chatId)
      const stored = await getDatabaseApi().chatMessages.getRewind(chatId)
      const known = cache.getQueryData<RewindState | null>(queryKey)
      return generation !== generationOf(chatId) && known !== undefined ? known : stored
    },
  })

  const show = (state: RewindState | null) => {
    generations.set(chatId, generationOf(chatId) + 1)
    cache.setQueryData<RewindState | null>(queryKey, state)
  }

  const readConversationAgain = () =>
    Promise.all([cache.invalidateQueries({ queryKey: queryKeys.reflections.messages(chatId) }), refreshChats(cache)])

  const stage = useMutation({
    mutationFn: ({ messageId, previousDraft }: { messageId: string; previousDraft: string }) =>
      getDatabaseApi().chatMessages.stageRewind(chatId, messageId, previousDraft),
    onSuccess: (state) => {
      setError(null)
      show(state)
    },
  })

  const restore = useMutation({
    mutationFn: async () => {
      await lastWriteOf(chatId)
      return getDatabaseApi().chatMessages.restoreRewind(chatId)
    },
    onSuccess: async () => {
      setError(null)
      show(null)
      await readConversationAgain()
    },
  })

  const commit = useMutation({
    mutationFn: async ({ messageId, draft, model }: { messageId: string; draft: string; model: ReflectModel }) => {
      await lastWriteOf(chatId)
      return getDatabaseApi().chatMessages.commitRewind(chatId, messageId, draft, model)
    },
    onSuccess: async (prompt) => {
      setError(null)
      const hidden = cache.getQueryData<RewindState | null>(queryKey)?.hiddenMessageIds ?? []
      cache.setQueryData<ReflectionMessageRecord[]>(queryKeys.reflections.messages(chatId), (messages) => [
        ...(messages ?? []).filter(({ id }) => !hidden.includes(id)),
        toReflectionMessage(prompt),
      ])
      show(null)
      await readConversationAgain()
    },
  })

  const updateDraft = (draft: string) => {
    const state = cache.getQueryData<RewindState | null>(queryKey)
    if (!state) return
    show({ ...state, draft })
    const write = (lastWriteOf(chatId) ?? Promise.resolve())
      .then(() => getDatabaseApi().chatMessages.updateRewindDraft(chatId, state.messageId, draft))
      .then(
        () => setError(null),
        () => setError(NOT_SAVED),
      )
      .finally(() => {
        if (lastWriteOf(chatId) === write) draftWrites.delete(chatId)
      })
    draftWrites.set(chatId, write)
  }

  return {
    state: query.data ?? null,
    isLoading: query.isPending,
    isLoadError: query.isError,
    isBusy: stage.isPending || restore.isPending || commit.isPending,
    error: error ?? (query.isError ? NOT_LOADED : null),
    stage: stage.mutateAsync,
    restore: restore.mutateAsync,
    commit: commit.mutateAsync,
    updateDraft,
    reload: query.refetch,
  }
}
