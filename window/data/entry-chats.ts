/** The reflections of a day: those begun beside its entry, and all that anything was said in. */

import { keepPreviousData, skipToken, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import type { EntryReflectionListItem } from '#shared/chats.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { ReflectModel } from '#shared/models.ts'
import { refreshChats } from './chats.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'
import { chatsRepository, entryReflectionsRepository } from './repositories.ts'

const { reflections, entryReflections } = queryKeys

/** The newest first. A day that has not been saved yet has no list, rather than an empty one. */
export function useEntryChats(entryId: string | undefined) {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: entryReflections.byEntry(entryId ?? ''),
    queryFn: entryId ? () => entryReflectionsRepository.listByEntryId(entryId) : skipToken,
    staleTime: 0,
    refetchOnMount: 'always',
  })
}

interface NewEntryChat {
  entryId: string
  model: ReflectModel
  personaId: string
  journalMemoryEnabled: boolean
  prompt: string
}

/** Stores a reflection together with its first prompt, which then waits for its answer. */
export function useCreateEntryChat() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: ({ entryId, model, personaId, journalMemoryEnabled, prompt }: NewEntryChat) =>
      entryReflectionsRepository.create({
        entry_id: entryId,
        model,
        persona_id: personaId,
        journal_memory_enabled: journalMemoryEnabled,
        prompt,
      }),
    onSuccess: ({ reflection }) => {
      cache.setQueryData<EntryReflectionListItem[]>(entryReflections.byEntry(reflection.entry_id), (chats = []) => [
        reflection,
        ...chats.filter(({ id }) => id !== reflection.id),
      ])
    },
    onSettled: () => void refreshChats(cache),
  })
}

/** One for each reflection and day on which something was said in it. */
export function useJournalChats(from: DayKey, to: DayKey, { preservePreviousData = false } = {}) {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: reflections.journal(from, to, Intl.DateTimeFormat().resolvedOptions().timeZone),
    queryFn: () => chatsRepository.listJournal(from, to),
    staleTime: 0,
    refetchOnWindowFocus: true,
    placeholderData: preservePreviousData ? keepPreviousData : undefined,
  })
}
