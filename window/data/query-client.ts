import { notifyManager, QueryClient } from '@tanstack/react-query'

const MAX_RETRIES = 3

// Update the components before the next frame is drawn. By default, TanStack Query does it later, and a pin that was
// dragged would jump back to its old place for a moment.
notifyManager.setScheduler(queueMicrotask)

/**
 * Creates the cache for everything that the page shows. Its data comes from the main process, so queries don't need a
 * network.
 */
export function createQueryClient(): QueryClient {
  return new QueryClient({
    defaultOptions: {
      queries: {
        networkMode: 'always',
        staleTime: 60_000,
        refetchOnWindowFocus: false,
        retry: (failures, error) => failures < MAX_RETRIES && !isUnauthorized(error),
      },
      // Forget the arguments of a mutation when its screen closes. They can contain passwords.
      mutations: { networkMode: 'always', retry: false, gcTime: 0 },
    },
  })
}

function isUnauthorized(error: unknown): boolean {
  return (error as { response?: { status?: unknown } } | null)?.response?.status === 401
}
