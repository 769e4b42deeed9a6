import { keepPreviousData, skipToken, useMutation, useQuery, useQueryClient } from '@tanstack/react-query'
import type { AnalysisPauseReason } from '#shared/analysis.ts'
import type { DayKey } from '#shared/day-key.ts'
import type { RangeOptions } from './entries.ts'
import { queryKeys, sortedUnique } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'
import { entryAnalysisRepository } from './repositories.ts'

export const analysisPauseReasons: Record<AnalysisPauseReason, { title: string; text: string }> = {
  service_unavailable: {
    title: 'AI analysis paused',
    text: 'AI services could not complete a request. Retry now or relaunch the app.',
  },
  rate_limited: { title: 'Waiting for AI capacity', text: 'Analysis will resume automatically.' },
  offline: { title: 'Waiting for connection', text: 'Analysis resumes when you’re back online.' },
  locked: { title: 'Journal locked', text: 'Analysis resumes after unlocking.' },
  supabase_unavailable: { title: 'Waiting for server', text: 'Analysis resumes when the connection is restored.' },
  reauthentication: { title: 'Sign in to resume analysis', text: 'Your saved progress is preserved.' },
}

/** Reads the analysis status of each entry. Entries that were never analysed are missing from the result. */
export function useEntryAnalysisStatuses(entryIds: string[], { preservePreviousData }: RangeOptions = {}) {
  return useQuery({
    ...queryPresets.localListQuery,
    queryKey: queryKeys.analysis.entryStatuses(entryIds),
    queryFn: entryIds.length > 0 ? () => fetchAnalysisStatuses(sortedUnique(entryIds)) : skipToken,
    staleTime: 60_000,
    placeholderData: preservePreviousData ? keepPreviousData : undefined,
  })
}

async function fetchAnalysisStatuses(entryIds: string[]) {
  const rows = await entryAnalysisRepository.getByEntryIds(entryIds)
  return rows.map(({ entry_id, status }) => ({ entry_id, status: status || ('idle' as const) }))
}

export function useAnalysisActivityStatus() {
  return useQuery({
    ...queryPresets.localStatusQuery,
    queryKey: queryKeys.analysis.activityStatus(),
    queryFn: () => analysis.getActivityStatus(),
  })
}

/**
 * Reads how far the analysis of a day has come. The data is null if the main process returns no status for this day.
 */
export function useEntrySchedulingStatus(day: DayKey | undefined) {
  return useQuery({
    ...queryPresets.localStatusQuery,
    queryKey: queryKeys.analysis.entryScheduling(day ?? ''),
    queryFn: day && hasSchedulingApi() ? () => fetchSchedulingStatus(day) : skipToken,
  })
}

async function fetchSchedulingStatus(day: DayKey) {
  const statusByDay = await analysis.getEntrySchedulingStatuses([day])
  return statusByDay[day] ?? null
}

/** Reads how far the analysis of several days has come. The result is an object with the days as keys. */
export function useEntrySchedulingByDates(days: DayKey[], { preservePreviousData }: RangeOptions = {}) {
  return useQuery({
    ...queryPresets.localStatusQuery,
    queryKey: queryKeys.analysis.entrySchedulingByDates(days),
    queryFn:
      days.length > 0 && hasSchedulingApi() ? () => analysis.getEntrySchedulingStatuses(sortedUnique(days)) : skipToken,
    placeholderData: preservePreviousData ? keepPreviousData : undefined,
  })
}

function hasSchedulingApi(): boolean {
  return Boolean(globalThis.analysis?.getEntrySchedulingStatuses)
}

export function useRetryEntryAnalysis() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: async (entryId: string) => {
      const result = await analysis.retryEntry(entryId)
      if (!result.success) throw new Error(result.error || 'Couldn’t retry analysis.')
      return result
    },
    onSuccess: () => {
      void cache.invalidateQueries({ queryKey: queryKeys.analysis.entrySchedulingRoot() })
      void cache.invalidateQueries({ queryKey: queryKeys.analysis.entryStatusesRoot() })
    },
  })
}
