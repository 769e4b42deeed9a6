import type { UseQueryResult } from '@tanstack/react-query'
import { useEffect, useState } from 'react'

/**
 * Whether something is really gone that an answer lacks. One that was read before this view opened proves nothing: sync may
 * have brought the thing since. So it is read once more.
 */
export function useIsConfirmedMissing({ refetch }: Pick<UseQueryResult, 'refetch'>, isMissing: boolean): boolean {
  const [isProven, setProven] = useState(false)
  useEffect(() => {
    if (!isMissing) return
    let isAwaited = true
    void refetch().then(({ isSuccess }) => isAwaited && setProven(isSuccess))
    return () => {
      isAwaited = false
      setProven(false)
    }
  }, [isMissing, refetch])
  return isMissing && isProven
}
