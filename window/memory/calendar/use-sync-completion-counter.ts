import { useEffect, useState } from 'react'
import { onSyncCompleted } from '../../data/change-log-watcher.tsx'

/** Grows by one each time that a sync has completed. */
export function useSyncCompletionCounter(): number {
  const [count, setCount] = useState(0)
  useEffect(() => onSyncCompleted(() => setCount((completed) => completed + 1)), [])
  return count
}
