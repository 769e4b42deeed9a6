import { keepPreviousData, skipToken, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import type { DayKey } from '#shared/day-key.ts'
import type { Entry } from '#shared/entries.ts'
import { patchEntryCaches, replaceEntry } from './entry-caches.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'
import { entriesRepository } from './repositories.ts'

export interface RangeOptions {
  /** While another range loads, the last one stays on the screen. */
  preservePreviousData?: boolean
}

/** Null when nothing was written on that day. */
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

/** Answers the entry as it was stored, or null when an empty text created none. */
export function useSaveEntry() {
  const cache = useQueryClient()
  return useMutation({
    gcTime: 0, // each save carries the whole day, and an hour of writing is many saves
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
      replaceEntry(cache, id, entry?.entry_date, null)
      cache.removeQueries({ queryKey: queryKeys.entryReflections.byEntry(id) })
    },
  })
}

interface FinishedMark {
  entryId: string
  dateKey: DayKey
  isFinished: boolean
  /** Of the version that is to be finished. */
  updatedAt?: string
}

/** `isFinished` false opens the entry for writing again. */
export function useMarkEntryFinished() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: ({ entryId, isFinished, updatedAt }: FinishedMark) =>
      entriesRepository.markFinished(entryId, isFinished, updatedAt),
    onSuccess: (_answer, { entryId, isFinished, dateKey }) => {
      for (const queryKey of [queryKeys.entry.byDate(dateKey), queryKeys.entry.byId(entryId)]) {
        cache.setQueryData<Entry | null>(queryKey, (entry) => entry && { ...entry, is_finished: isFinished })
      }
      void cache.invalidateQueries({ queryKey: queryKeys.analysis.entrySchedulingRoot() })
    },
  })
}

/** Some may be left over: see the answer's `success`. */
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

/** Unfinished days before `beforeEntryDate` that nobody has touched since `updatedAtBefore`, an ISO time. */
export function fetchStaleDrafts(beforeEntryDate: DayKey, updatedAtBefore: string) {
  return entriesRepository.getStaleDrafts(beforeEntryDate, updatedAtBefore)
}
