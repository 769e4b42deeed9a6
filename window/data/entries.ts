import { keepPreviousData, skipToken, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import type { DayKey } from '#shared/day-key.ts'
import type { Entry } from '#shared/entries.ts'
import { patchEntryCaches, setCachedEntry } from './entry-caches.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'
import { entriesRepository } from './repositories.ts'

export interface RangeOptions {
  /** Keeps showing the previous range while another one loads. */
  preservePreviousData?: boolean
}

/** Reads the entry of a day. The data is null if the day has none. */
export function useEntryByDate(day: DayKey | undefined) {
  return useQuery({
    ...queryPresets.localDetailQuery,
    queryKey: queryKeys.entry.byDate(day ?? ''),
    queryFn: day ? () => entriesRepository.getByDate(day) : skipToken,
    staleTime: 30_000,
  })
}

export function useEntriesMetadataInRange(
  from: DayKey | undefined,
  to: DayKey | undefined,
  { preservePreviousData }: RangeOptions = {},
) {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.entries.metadataInRange(from ?? '', to ?? ''),
    queryFn: from && to ? () => entriesRepository.getMetadataInRange(from, to) : skipToken,
    placeholderData: preservePreviousData ? keepPreviousData : undefined,
  })
}

export function useEntryImagePreviewsInRange(
  from: DayKey | undefined,
  to: DayKey | undefined,
  { preservePreviousData }: RangeOptions = {},
) {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.entries.imagePreviewsInRange(from ?? '', to ?? ''),
    queryFn: from && to ? () => entriesRepository.getImagePreviewsInRange(from, to) : skipToken,
    placeholderData: preservePreviousData ? keepPreviousData : undefined,
  })
}

/** Saves the text of a day. The result is the stored entry, or null if the text was empty and the day had no entry. */
export function useSaveEntry() {
  const cache = useQueryClient()
  return useMutation({
    gcTime: 0, // forget each save at once: it contains the whole text, and there are many in an hour of writing
    mutationFn: ({ date, content, baseUpdatedAt }: { date: DayKey; content: string; baseUpdatedAt: string | null }) =>
      entriesRepository.upsert({ entry_date: date, content, updated_at: baseUpdatedAt }),
    onSuccess: (entry) => {
      if (entry) patchEntryCaches(cache, entry)
    },
  })
}

export function useDeleteEntry() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: (id: string) => entriesRepository.delete(id),
    onSuccess: (_nothing, id) => {
      const entry = cache.getQueryData<Entry | null>(queryKeys.entry.byId(id))
      setCachedEntry(cache, id, entry?.entry_date, null)
      cache.removeQueries({ queryKey: queryKeys.entryReflections.byEntry(id) })
    },
  })
}

interface FinishedChange {
  entryId: string
  dateKey: DayKey
  isFinished: boolean
  /** The `updated_at` of the version that the user sees. Finishing fails if the entry has changed since then. */
  updatedAt?: string
}

/** Marks an entry as finished, or reopens it if `isFinished` is false. */
export function useMarkEntryFinished() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: ({ entryId, isFinished, updatedAt }: FinishedChange) =>
      entriesRepository.markFinished(entryId, isFinished, updatedAt),
    onSuccess: (_result, { entryId, isFinished, dateKey }) => {
      for (const queryKey of [queryKeys.entry.byDate(dateKey), queryKeys.entry.byId(entryId)]) {
        cache.setQueryData<Entry | null>(queryKey, (entry) => entry && { ...entry, is_finished: isFinished })
      }
      void cache.invalidateQueries({ queryKey: queryKeys.analysis.entrySchedulingRoot() })
    },
  })
}

/** Marks several entries as finished. If the result's `success` is false, some of them couldn't be finished. */
export function useFinishEntries() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: (ids: string[]) => entriesRepository.markManyFinished(ids),
    onSuccess: () => {
      void cache.invalidateQueries({ queryKey: queryKeys.entries.metadataInRangeRoot() })
      void cache.invalidateQueries({ queryKey: queryKeys.analysis.entryStatusesRoot() })
      void cache.invalidateQueries({ queryKey: queryKeys.analysis.entrySchedulingRoot() })
    },
  })
}

/**
 * Reads the unfinished entries from before `beforeEntryDate` that haven't changed since `updatedAtBefore`, an ISO
 * timestamp.
 */
export function fetchStaleDrafts(beforeEntryDate: DayKey, updatedAtBefore: string) {
  return entriesRepository.getStaleDrafts(beforeEntryDate, updatedAtBefore)
}
