import type { UseQueryResult } from '@tanstack/react-query'
import { useEffect, useState } from 'react'

/**
 * Returns whether a missing item is really deleted. The cached result may be older than the last sync, which may have
 * added the item. So the hook reads the query once more, and returns false until the new result is there.
 */
export function useIsConfirmedMissing({ refetch }: Pick<UseQueryResult, 'refetch'>, isMissing: boolean): boolean {
  const [hasReadAgain, setHasReadAgain] = useState(false)
  useEffect(() => {
    if (!isMissing) return
    let isCurrent = true
    void refetch().then(({ isSuccess }) => isCurrent && setHasReadAgain(isSuccess))
    return () => {
      isCurrent = false
      setHasReadAgain(false)
    }
  }, [isMissing, refetch])
  return isMissing && hasReadAgain
}
