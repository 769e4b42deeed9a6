/**
 * Rewinding means that the user takes back the last prompt of a reflection to edit it. The main process stores the
 * rewound prompt and its edited text. Each change of the text is sent to the main process, one after the other.
 */

import { type QueryClient, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import type { RewindState } from '#shared/chats.ts'
import type { ReflectModel } from '#shared/models.ts'
import { refreshChats } from '../../data/chats.ts'
import { getDatabaseApi } from '../../data/database-api.ts'
import { queryKeys } from '../../data/query-keys.ts'
import { queryPresets } from '../../data/query-presets.ts'
import { type ReflectionMessageRecord, toReflectionMessage } from '../../data/repositories.ts'

// Both maps are shared by all views of a reflection. Their keys are the ids of reflections.
/** For each reflection, the latest operation that is still saving the text of the edited prompt. */
const rewindDraftWrites = new Map<string, Promise<void>>()
/**
 * For each reflection, how often the user has changed the edited prompt. If this number grows while `loadRewindState`
 * is running, the loaded state is outdated.
 */
const rewindGenerations = new Map<string, number>()

const getRewindGeneration = (chatId: string) => rewindGenerations.get(chatId) ?? 0
const bumpRewindGeneration = (chatId: string) => rewindGenerations.set(chatId, getRewindGeneration(chatId) + 1)
const getLastDraftWrite = (chatId: string) => rewindDraftWrites.get(chatId)

const LOAD_ERROR = 'The saved rewind could not be loaded.'
const SAVE_ERROR = 'Your edited prompt could not be saved. Keep this conversation open and try again.'

export function useChatRewind(chatId: string) {
  const cache = useQueryClient()
  const [error, setError] = useState<string | null>(null)
  const queryKey = queryKeys.reflections.rewind(chatId)

  const query = useQuery({
    ...queryPresets.localStatusQuery,
    queryKey,
    refetchOnMount: 'always',
    queryFn: () => loadRewindState(cache, chatId),
  })

  const updateCachedState = (state: RewindState | null) => {
    bumpRewindGeneration(chatId)
    cache.setQueryData<RewindState | null>(queryKey, state)
  }

  const reloadConversation = () =>
    Promise.all([cache.invalidateQueries({ queryKey: queryKeys.reflections.messages(chatId) }), refreshChats(cache)])

  const stage = useMutation({
    mutationFn: ({ messageId, previousDraft }: { messageId: string; previousDraft: string }) =>
      getDatabaseApi().chatMessages.stageRewind(chatId, messageId, previousDraft),
    onSuccess: (state) => {
      setError(null)
      updateCachedState(state)
    },
  })

  const restore = useMutation({
    mutationFn: async () => {
      await getLastDraftWrite(chatId)
      return getDatabaseApi().chatMessages.restoreRewind(chatId)
    },
    onSuccess: async () => {
      setError(null)
      updateCachedState(null)
      await reloadConversation()
    },
  })

  const commit = useMutation({
    mutationFn: async ({ messageId, draft, model }: { messageId: string; draft: string; model: ReflectModel }) => {
      await getLastDraftWrite(chatId)
      return getDatabaseApi().chatMessages.commitRewind(chatId, messageId, draft, model)
    },
    onSuccess: async (prompt) => {
      setError(null)
      const replacedIds = cache.getQueryData<RewindState | null>(queryKey)?.hiddenMessageIds ?? []
      cache.setQueryData<ReflectionMessageRecord[]>(queryKeys.reflections.messages(chatId), (messages) => [
        ...(messages ?? []).filter(({ id }) => !replacedIds.includes(id)),
        toReflectionMessage(prompt),
      ])
      updateCachedState(null)
      await reloadConversation()
    },
  })

  const updateDraft = (draft: string) => {
    const state = cache.getQueryData<RewindState | null>(queryKey)
    if (!state) return
    updateCachedState({ ...state, draft })
    queueDraftWrite(chatId, async () => {
      try {
        await getDatabaseApi().chatMessages.updateRewindDraft(chatId, state.messageId, draft)
        setError(null)
      } catch {
        setError(SAVE_ERROR)
      }
    })
  }

  return {
    state: query.data ?? null,
    isLoading: query.isPending,
    isLoadError: query.isError,
    isBusy: stage.isPending || restore.isPending || commit.isPending,
    error: error ?? (query.isError ? LOAD_ERROR : null),
    stage: stage.mutateAsync,
    restore: restore.mutateAsync,
    commit: commit.mutateAsync,
    updateDraft,
    reload: query.refetch,
  }
}

/**
 * Loads the stored state. If the user has changed the state in the meantime, returns the changed one from the cache.
 */
async function loadRewindState(cache: QueryClient, chatId: string): Promise<RewindState | null> {
  const generation = getRewindGeneration(chatId)
  await getLastDraftWrite(chatId)
  const storedState = await getDatabaseApi().chatMessages.getRewind(chatId)
  const hasChangedMeanwhile = generation !== getRewindGeneration(chatId)
  if (!hasChangedMeanwhile) return storedState
  const changedState = cache.getQueryData<RewindState | null>(queryKeys.reflections.rewind(chatId))
  return changedState === undefined ? storedState : changedState
}

/** Calls `write` after the earlier writes of the same reflection. */
function queueDraftWrite(chatId: string, write: () => Promise<void>): void {
  const previousWrite = getLastDraftWrite(chatId) ?? Promise.resolve()
  const thisWrite = previousWrite.then(write).finally(() => {
    if (getLastDraftWrite(chatId) === thisWrite) rewindDraftWrites.delete(chatId)
  })
  rewindDraftWrites.set(chatId, thisWrite)
}
