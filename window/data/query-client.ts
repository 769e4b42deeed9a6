import { notifyManager, QueryClient } from '@tanstack/react-query'

const MAX_RETRIES = 3

// Screens hear of new data before the next picture is drawn. Otherwise a pin that was dragged would jump back for a moment.
notifyManager.setScheduler(queueMicrotask)

/** The window's one cache of what it shows. Its data comes from the main process, so it also runs without a network. */
export function createQueryClient(): QueryClient {
  return new QueryClient({
    defaultOptions: {
      queries: {
        networkMode: 'always',
        staleTime: 60_000,
        refetchOnWindowFocus: false,
        retry: (failures, error) => failures < MAX_RETRIES && !isUnauthorized(error),
      },
      // What they were given, passwords among it, goes with the screen that asked.
      mutations: { networkMode: 'always', retry: false, gcTime: 0 },
    },
  })
}

function isUnauthorized(error: unknown): boolean {
  return (error as { response?: { status?: unknown } } | null)?.response?.status === 401
}
