import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useCallback } from 'react'
import type { SettingsSnapshot } from '#shared/settings.ts'
import { getDatabaseApi } from './database-api.ts'
import { queryKeys } from './query-keys.ts'
import { queryPresets } from './query-presets.ts'

const queryKey = queryKeys.settings()

export function useSettings({ enabled = true }: { enabled?: boolean } = {}) {
  const cache = useQueryClient()
  const { data, isLoading, error } = useQuery({
    ...queryPresets.localReferenceQuery,
    queryKey,
    queryFn: async () => getDatabaseApi().settings.get(),
    staleTime: 5 * 60_000,
    enabled,
  })

  /** Shows the change at once, and undoes it if the main process rejects it. */
  const updateSettings = useCallback(
    async (change: Partial<SettingsSnapshot>): Promise<void> => {
      if (!enabled) return
      const previousSettings = cache.getQueryData<SettingsSnapshot>(queryKey)
      if (previousSettings) {
        // Cancel a running read, because it would bring the old value back.
        void cache.cancelQueries({ queryKey })
        cache.setQueryData(queryKey, { ...previousSettings, ...change })
      }
      try {
        cache.setQueryData(queryKey, await getDatabaseApi().settings.update(change))
      } catch (error) {
        if (previousSettings) cache.setQueryData(queryKey, previousSettings)
        console.error('[useSettings] Error updating settings:', error)
        throw error instanceof Error ? error : new Error('Failed to update settings')
      }
    },
    [cache, enabled],
  )
  const refresh = useCallback(() => cache.invalidateQueries({ queryKey }), [cache])

  return { settings: data ?? null, isLoading, error, updateSettings, refresh }
}
