/**
 * Reads and creates the reflections of an entry. These are chats with the AI that the user starts in the panel next to
 * the entry's text. Also finds all reflections with messages from certain days.
 */

import { keepPreviousData, skipToken, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import type { EntryReflectionListItem } from '#shared/chats.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { ReflectModel } from '#shared/models.ts'
import { refreshChats } from './chats.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'
import { chatsRepository, entryReflectionsRepository } from './repositories.ts'

const { reflections, entryReflections } = queryKeys

/**
 * Reads the reflections that were started in the panel next to an entry, newest first. The data is undefined if the
 * entry hasn't been saved yet.
 */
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

/** Stores a new reflection with its first prompt. The reply is requested later. */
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

/** Reads the reflections between two days. A reflection is listed once for each day on which it has messages. */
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
