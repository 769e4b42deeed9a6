import { useEffect, useState } from 'react'
import { onSyncEnded } from '../../data/sync-cycles.ts'

/** Grows by one each time that a cycle of sync has ended. */
export function useSyncCompletionCounter(): number {
  const [count, setCount] = useState(0)
  useEffect(() => onSyncEnded(() => setCount((ended) => ended + 1)), [])
  return count
}
