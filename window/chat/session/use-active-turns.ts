import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import { refreshChats } from '../../data/chats.ts'
import { followReply, isRunning } from './follow-reply.ts'

/** Returns the ids of those reflections among `chatIds` in which a reply is being written. */
export function useActiveTurnTracker(chatIds: string[]): ReadonlySet<string> {
  const cache = useQueryClient()
  const [activeIds, setActiveIds] = useState<ReadonlySet<string>>(new Set())
  // A text that only changes with the ids. The array is a new one in each render, and would restart the effect.
  const joinedIds = chatIds.join('\0')

  useEffect(() => {
    const trackedIds = joinedIds ? joinedIds.split('\0') : []
    setActiveIds((ids) => keepTrackedIds(ids, trackedIds))
    const updateActiveIds = (id: string, snapshot: ReflectionTurnSnapshot | null) =>
      setActiveIds((ids) => addOrRemoveId(ids, id, isRunning(snapshot)))

    const stopFunctions = trackedIds.map((id) =>
      followReply(
        id,
        (latestSnapshot) => updateActiveIds(id, latestSnapshot),
        (snapshot) => {
          updateActiveIds(id, snapshot)
          // Lists of reflections show the name and the latest text, which have changed with the reply.
          if (!isRunning(snapshot)) void refreshChats(cache)
        },
      ),
    )
    return () => {
      for (const stopFollowing of stopFunctions) stopFollowing()
    }
  }, [cache, joinedIds])

  return activeIds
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
