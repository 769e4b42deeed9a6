/*
 * Keeps the user's stored personas in one cached list, and joins them with the built-in ones when
 * a component reads them. Creating, updating and deleting go through
 * `reflectionPersonasRepository` and then invalidate that list. Deleting also changes cached
 * chats, because a chat holds the id of its persona.
 */
import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import type { ChatRecord } from '#shared/chats.ts'
import {
  BUILT_IN_REFLECTION_PERSONAS,
  DEFAULT_REFLECTION_PERSONA_ID,
  storedPersonaToReflectionPersona,
} from '#shared/reflection-personas.ts'
import { refreshChats } from './chats.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'
import { reflectionPersonasRepository } from './repositories.ts'

const listKey = queryKeys.reflectionPersonas.list()

type StoredPersonas = Awaited<ReturnType<typeof reflectionPersonasRepository.list>>

/** Returns all personas: first the built-in ones, then the user's own. */
export function usePersonas() {
  const query = useQuery({
    ...queryPresets.localListQuery,
    queryKey: listKey,
    queryFn: () => reflectionPersonasRepository.list(),
    staleTime: 30_000,
  })
  // Stored personas that convert to null are left out. While the list is loading, or if it can't
  // be read, the built-in personas are still returned.
  const stored = (query.data ?? []).map(storedPersonaToReflectionPersona).filter((persona) => persona !== null)
  return { ...query, personas: [...BUILT_IN_REFLECTION_PERSONAS, ...stored] }
}

export function useCreatePersona() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: reflectionPersonasRepository.create,
    onSuccess: (persona) => {
      // Makes the new persona available before the list has been read again.
      cache.setQueryData<StoredPersonas>(listKey, (personas = []) => [...personas, persona])
      void cache.invalidateQueries({ queryKey: listKey })
    },
  })
}

export function useUpdatePersona() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: reflectionPersonasRepository.update,
    onSuccess: () => void cache.invalidateQueries({ queryKey: listKey }),
  })
}

/** Deletes a persona. Its reflections continue with the default persona. */
export function useDeletePersona() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: reflectionPersonasRepository.delete,
    onSuccess: (_result, id) => {
      // A key prefix, so the update below reaches each cached chat whose key starts with it. Chats
      // with another persona are returned unchanged.
      const chatKey = [...queryKeys.reflections.root(), 'by-id']
      cache.setQueriesData<ChatRecord | null>({ queryKey: chatKey }, (chat) =>
        chat?.persona_id === id ? { ...chat, persona_id: DEFAULT_REFLECTION_PERSONA_ID } : chat,
      )
      void cache.invalidateQueries({ queryKey: listKey })
      void refreshChats(cache)
    },
  })
}
