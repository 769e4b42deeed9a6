import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useMemo, useState } from 'react'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import { refreshChats } from '../../data/chats.ts'
import { followReply, isRunning } from './follow-reply.ts'

/** Returns those of the `chatIds` for which the AI is writing a reply. */
export function useActiveTurnTracker(chatIds: string[]): ReadonlySet<string> {
  const cache = useQueryClient()
  const [activeIds, setActiveIds] = useState<ReadonlySet<string>>(new Set())
  const trackedIds = useStableIds(chatIds)

  useEffect(() => {
    const trackChat = (id: string) => {
      const updateActiveIds = (snapshot: ReflectionTurnSnapshot | null) =>
        setActiveIds((ids) => addOrRemoveId(ids, id, isRunning(snapshot)))
      const handleUpdate = (snapshot: ReflectionTurnSnapshot) => {
        updateActiveIds(snapshot)
        // Refresh the lists of reflections. They show the name and the latest text, which have changed with the reply.
        if (!isRunning(snapshot)) void refreshChats(cache)
      }
      return followReply(id, updateActiveIds, handleUpdate)
    }

    setActiveIds((ids) => keepTrackedIds(ids, trackedIds))
    const stopFunctions = trackedIds.map(trackChat)
    return () => {
      for (const stopTracking of stopFunctions) stopTracking()
    }
  }, [cache, trackedIds])

  return activeIds
}

/**
 * Returns the same array until the ids change. An effect that depends on `ids` itself would restart with each render.
 */
function useStableIds(ids: string[]): string[] {
  const joinedIds = ids.join('\0')
  return useMemo(() => (joinedIds ? joinedIds.split('\0') : []), [joinedIds])
}

// Both functions below return the same set if nothing changes, so that React doesn't render again.

function keepTrackedIds(ids: ReadonlySet<string>, trackedIds: string[]): ReadonlySet<string> {
  const remainingIds = [...ids].filter((id) => trackedIds.includes(id))
  return remainingIds.length === ids.size ? ids : new Set(remainingIds)
}

function addOrRemoveId(ids: ReadonlySet<string>, id: string, shouldContain: boolean): ReadonlySet<string> {
  if (ids.has(id) === shouldContain) return ids
  const nextIds = new Set(ids)
  if (shouldContain) nextIds.add(id)
  else nextIds.delete(id)
  return nextIds
}
