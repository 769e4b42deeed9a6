const MINUTE = 60_000
const HOUR = 60 * MINUTE

/**
 * What a query starts from; what it says itself comes after. An answer of the main process is as good the first time as the
 * fourth, so none is asked for again.
 */
export const queryPresets = {
  /** One record. */
  localDetailQuery: { staleTime: 5 * MINUTE, gcTime: 10 * MINUTE, refetchOnWindowFocus: false, retry: false },
  /** Lists and ranges. */
  localListQuery: { staleTime: 5 * MINUTE, gcTime: 10 * MINUTE, refetchOnWindowFocus: false, retry: false },
  /** What hardly ever changes. */
  localReferenceQuery: { staleTime: HOUR, gcTime: 2 * HOUR, refetchOnWindowFocus: false, retry: false },
  /** What may have changed since the last look. */
  localStatusQuery: { staleTime: 0, gcTime: 5 * MINUTE, refetchOnWindowFocus: false, retry: false },
}
