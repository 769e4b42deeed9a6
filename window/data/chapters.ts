/** Reads the monthly chapters. The main process writes them by itself. The user can only choose their images. */

import { queryOptions, skipToken, useMutation, useQueries, useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect } from 'react'
import {
  type SaveChapterGalleryInput,
  type SynthesisPeriod,
  type SynthesisQueueState,
  synthesisPeriodJobKey,
} from '#shared/synthesis.ts'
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

/** Reads the chapters of several months. The results have the same order as `periods`. */
export function useSynthesisStates(periods: SynthesisPeriod[]) {
  const queries = periods.map((period) => ({
    ...synthesisStateQuery(period),
    queryFn: async () => {
      const state = await synthesis.getState(period)
      await waitForNextFrame()
      return state
    },
  }))
  return useQueries({ queries })
}

let nextFrame: Promise<void> | undefined

/**
 * Waits for the next frame, at most 16 ms. All responses that wait for the same frame are then rendered together.
 * Otherwise, the page with all chapters would render again for each of more than a hundred responses.
 */
function waitForNextFrame(): Promise<void> {
  nextFrame ??= new Promise((resolve) => {
    setTimeout(() => {
      nextFrame = undefined
      resolve()
    }, 16)
  })
  return nextFrame
}

/** Reads which chapter is being written at the moment. */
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

/** Returns the chapter of a month, whether it is being written now, and the reason if it couldn't be written. */
export function useChapter(period: SynthesisPeriod | undefined) {
  const { data: state, isLoading, isError } = useSynthesisState(period)
  const { data: queueState, isError: isQueueUnknown } = useSynthesisQueueState()
  const { data: activity } = useAnalysisActivityStatus()

  const isAiPaused = Boolean(activity?.pauseReason) && activity?.pauseReason !== 'rate_limited'
  const willNotBeWritten = state?.kind === 'missing' && isAiPaused
  const hasOtherFailure = isError || isQueueUnknown || willNotBeWritten
  return {
    state,
    queueState,
    isLoading,
    isGenerating: queueState?.kind === 'running' && isSamePeriod(queueState.period, period),
    failureReason: getFailureReason(queueState, period) ?? (hasOtherFailure ? ('generation_failed' as const) : null),
  }
}

/** Returns why the chapter of a month couldn't be written, or undefined if writing it hasn't failed. */
function getFailureReason(queueState: SynthesisQueueState | undefined, period: SynthesisPeriod | undefined) {
  if (queueState?.kind !== 'failed') return undefined
  const failedPeriods = [queueState.period, ...(queueState.others ?? [])]
  const hasFailed = failedPeriods.some((failedPeriod) => isSamePeriod(failedPeriod, period))
  return hasFailed ? queueState.reason : undefined
}

function isSamePeriod(first: SynthesisPeriod | null, second: SynthesisPeriod | undefined): boolean {
  return Boolean(first && second && synthesisPeriodJobKey(first) === synthesisPeriodJobKey(second))
}

/** Reads the images that the user can choose for a section of a chapter. */
export function useSceneGalleryOptions(period: SynthesisPeriod, targetId: string, enabled: boolean) {
  return useQuery({
    queryKey: queryKeys.syntheses.gallery(period, targetId),
    queryFn: () => synthesis.getGalleryOptions(period, targetId),
    staleTime: 0,
    enabled,
  })
}

/**
 * Saves the images of one section of a chapter. The mutation only ends when the chapter has been read again and shows
 * the new images.
 */
export function useSaveSceneGallery() {
  const cache = useQueryClient()
  return useMutation({
    mutationFn: (edit: SaveChapterGalleryInput) => synthesis.saveGallery(edit),
    onSuccess: (_nothing, { period }) => cache.invalidateQueries({ queryKey: queryKeys.syntheses.byPeriod(period) }),
  })
}
