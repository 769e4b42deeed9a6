const MINUTE = 60_000
const HOUR = 60 * MINUTE

/**
 * Default options for queries. They are never retried: a request to the main process that has failed would fail again.
 */
export const queryPresets = {
  /** For a single record. */
  localDetailQuery: { staleTime: 5 * MINUTE, gcTime: 10 * MINUTE, refetchOnWindowFocus: false, retry: false },
  localListQuery: { staleTime: 5 * MINUTE, gcTime: 10 * MINUTE, refetchOnWindowFocus: false, retry: false },
  /** For data that hardly ever changes. */
  localReferenceQuery: { staleTime: HOUR, gcTime: 2 * HOUR, refetchOnWindowFocus: false, retry: false },
  /** For data that may change at any time, and must be read again each time it is shown. */
  localStatusQuery: { staleTime: 0, gcTime: 5 * MINUTE, refetchOnWindowFocus: false, retry: false },
}
