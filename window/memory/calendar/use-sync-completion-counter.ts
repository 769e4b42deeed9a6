import { useEffect, useState } from 'react'
import { onSyncEnded } from '../../data/sync-cycles.ts'

/** Returns the number of finished sync cycles. When it changes, the calendar tries again to load missing images. */
export function useSyncCompletionCounter(): number {
  const [count, setCount] = useState(0)
  useEffect(() => onSyncEnded(() => setCount((previous) => previous + 1)), [])
  return count
}
