import { queryOptions, skipToken, useMutation, useQuery } from '@tanstack/react-query'
import type { DayKey } from '#shared/day-key.ts'
import type { ResurfacedMoment } from '#shared/moments.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'
import { momentsRepository, relationsRepository } from './repositories.ts'

export function momentByIdQuery(id: string | undefined) {
  return queryOptions({
    ...queryPresets.localDetailQuery,
    queryKey: queryKeys.moments.byId(id ?? ''),
    queryFn: id ? () => fetchMoment(id) : skipToken,
    staleTime: 120_000,
  })
}

/**
 * Reads only the columns of a moment that the page needs. Otherwise, a sync that changes other columns would cause the
 * screen to be drawn again.
 */
async function fetchMoment(momentId: string) {
  const moment = await momentsRepository.getById(momentId)
  if (!moment) return null
  const { id, name, content, date, updated_at, entry_id } = moment
  return { id, name, content, date, updated_at, entry_id }
}

/** Reads a moment. The data is null if the moment doesn't exist. */
export function useMomentById(id: string | undefined) {
  return useQuery(momentByIdQuery(id))
}

export function useMomentsByEntry(entryId: string | undefined) {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.moments.byEntry(entryId ?? ''),
    queryFn: entryId ? () => momentsRepository.getByEntryId(entryId) : skipToken,
    staleTime: 0,
  })
}

export function useMomentDatesInRange(from: DayKey | undefined, to: DayKey | undefined) {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.moments.datesInRange(from ?? '', to ?? ''),
    queryFn: from && to ? () => fetchMomentDates(from, to) : skipToken,
    staleTime: 60_000,
  })
}

async function fetchMomentDates(from: DayKey, to: DayKey) {
  const moments = await momentsRepository.getDatesInRange(from, to)
  return moments.filter(({ date }) => date).map(({ id, name, date }) => ({ id, name: name || null, date }))
}

/** Reads the number of moments in each month, newest month first. */
export function useMomentMonthCounts() {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.moments.monthCounts(),
    queryFn: () => momentsRepository.getMonthCounts(),
  })
}

export interface EnabledOption {
  enabled?: boolean
}

/**
 * Reads a random moment from the past. Another one is chosen when this one is changed or deleted, or when `refetch` is
 * called.
 */
export function useResurfacedMoment({ enabled = true }: EnabledOption = {}) {
  return useQuery<ResurfacedMoment | null>({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.moments.random(),
    queryFn: () => momentsRepository.getRandomResurface(),
    staleTime: Number.POSITIVE_INFINITY,
    enabled,
  })
}

/** Reads which threads the moments of an entry belong to. */
export function useThreadRelationsByEntry(entryId: string | undefined) {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.threads.relationsByEntry(entryId ?? ''),
    queryFn: entryId ? () => relationsRepository.getByEntryIdResolved(entryId) : skipToken,
    staleTime: 60_000,
  })
}

/** Deletes a moment. The cache isn't updated here: `useChangeLogWatcher` does that after each change of the journal. */
export function useDeleteMoment() {
  return useMutation({
    mutationFn: async ({ id }: { id: string }) => {
      await momentsRepository.delete(id)
      return { id }
    },
  })
}
