import { useEffect, useState } from 'react'
import { onSyncEnded } from '../../data/sync-cycles.ts'

/** Returns a number that increases by one after each sync cycle. */
export function useSyncCompletionCounter(): number {
  const [count, setCount] = useState(0)
  useEffect(() => onSyncEnded(() => setCount((previous) => previous + 1)), [])
  return count
}
