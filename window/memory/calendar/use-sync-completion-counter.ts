import { useEffect, useState } from 'react'

/** Grows by one each time that a sync has completed. */
export function useSyncCompletionCounter(): number {
  const [count, setCount] = useState(0)
  useEffect(() => {
    let last: string | null = null
    return globalThis.sync?.onStatusChange?.(({ lastSyncCompletedAt }) => {
      if (!lastSyncCompletedAt || lastSyncCompletedAt === last) return
      last = lastSyncCompletedAt
      setCount((completed) => completed + 1)
    })
  }, [])
  return count
}
