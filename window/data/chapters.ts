/** Monthly chapters, which the main process writes by itself; the window only chooses their images. */

import { queryOptions, skipToken, useMutation, useQueries, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import { type SaveChapterGalleryInput, type SynthesisPeriod, synthesisPeriodJobKey } from '#shared/synthesis.ts'
import { useAnalysisActivityStatus } from './analysis.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'

function synthesisStateQuery(period: SynthesisPeriod | undefined) {
  return queryOptions({
    ...queryPresets.localDetailQuery,
    queryKey: period ? queryKeys.syntheses.byPeriod(period) : queryKeys.syntheses.root(),
    queryFn: period ? () => synthesis.getState(period) : skipToken,
    staleTime: 30_000,
  })
}

export function useSynthesisState(period: SynthesisPeriod | undefined) {
  return useQuery(synthesisStateQuery(period))
}

/** One query a period, in the same order. */
export function useSynthesisStates(periods: SynthesisPeriod[]) {
  const queries = periods.map((period) => ({
    ...synthesisStateQuery(period),
    queryFn: async () => {
      const state = await synthesis.getState(period)
      await nextShowing()
      return state
    },
  }))
  return useQueries({ queries })
}

let showing: Promise<void> | undefined

/** Over a hundred answers come one by one. What arrives within a frame is shown at once, so the screen is not drawn for each. */
function nextShowing(): Promise<void> {
  showing ??= new Promise((resolve) => {
    setTimeout(() => {
      showing = undefined
      resolve()
    }, 16)
  })
  return showing
}

/** What the writing of chapters is doing now. */
export function useSynthesisQueueState() {
  useSynthesisQueueEvents()
  return useQuery({
    ...queryPresets.localDetailQuery,
    queryKey: queryKeys.syntheses.queueState(),
    queryFn: () => synthesis.getQueueState(),
    staleTime: Number.POSITIVE_INFINITY,
  })
}

export function useSynthesisQueueEvents(enabled = true): void {
  const cache = useQueryClient()
  useEffect(() => {
    if (!enabled) return
    return globalThis.synthesis?.onQueueStateChanged(
      () => void cache.invalidateQueries({ queryKey: queryKeys.syntheses.queueState() }),
    )
  }, [cache, enabled])
}

/** What the page of one chapter has to know. */
export function useChapter(period: SynthesisPeriod | undefined) {
  const { data: state, isLoading, isError } = useSynthesisState(period)
  const { data: queueState, isError: isQueueUnknown } = useSynthesisQueueState()

  const isOurs = (other: SynthesisPeriod | null) =>
    Boolean(period && other && synthesisPeriodJobKey(period) === synthesisPeriodJobKey(other))
  const hasFailed = queueState?.kind === 'failed' && [queueState.period, ...(queueState.others ?? [])].some(isOurs)
  const ownFailure = hasFailed ? queueState.reason : null
  // While the AI rests, nobody is preparing anything.
  const { data: activity } = useAnalysisActivityStatus()
  const isResting = Boolean(activity?.pauseReason) && activity?.pauseReason !== 'rate_limited'
  const isNotComing = isError || isQueueUnknown || (state?.kind === 'missing' && isResting)
  return {
    state,
    queueState,
    isLoading,
    isGenerating: queueState?.kind === 'running' && isOurs(queueState.period),
    failureReason: ownFailure ?? (isNotComing ? ('generation_failed' as const) : null),
  }
}

/** The images that a section of a chapter can show. */
export function useSceneGalleryOptions(period: SynthesisPeriod, targetId: string, enabled: boolean) {
  return useQuery({
    queryKey: queryKeys.syntheses.gallery(period, targetId),
    queryFn: () => synthesis.getGalleryOptions(period, targetId),
    staleTime: 0,
    enabled,
  })
}

/** Done only when the chapter on the screen shows the new choice. */
export function useSaveSceneGallery() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: (edit: SaveChapterGalleryInput) => synthesis.saveGallery(edit),
    onSuccess: (_nothing, { period }) => cache.invalidateQueries({ queryKey: queryKeys.syntheses.byPeriod(period) }),
  })
}
