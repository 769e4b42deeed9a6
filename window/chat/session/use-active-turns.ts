import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import { refreshChats } from '../../data/chats.ts'

const isRunning = (turn: ReflectionTurnSnapshot | null) => turn?.status === 'submitted' || turn?.status === 'streaming'

/** Returns the ids of those reflections among `chatIds` in which a reply is being written. */
export function useActiveTurnTracker(chatIds: string[]): ReadonlySet<string> {
  const cache = useQueryClient()
  const [activeIds, setActiveIds] = useState<ReadonlySet<string>>(new Set())
  // A text that only changes with the ids. The array is a new one in each render, and would restart the effect.
  const joinedIds = chatIds.join('\0')

  useEffect(() => {
    const trackedIds = joinedIds ? joinedIds.split('\0') : []
    const updatedIds = new Set<string>()
    let isMounted = true
    const setIsActive = (id: string, isActive: boolean) =>
      setActiveIds((currentIds) => addOrRemoveId(currentIds, id, isActive))

    setActiveIds((currentIds) => {
      const remainingIds = [...currentIds].filter((id) => trackedIds.includes(id))
      return remainingIds.length === currentIds.size ? currentIds : new Set(remainingIds)
    })
    const unsubscribers = trackedIds.map((id) =>
      reflect.onTurnUpdate(id, (turn) => {
        updatedIds.add(id)
        setIsActive(id, isRunning(turn))
        // Lists of reflections show the name and the latest text, which have changed with the reply.
        if (!isRunning(turn)) void refreshChats(cache)
      }),
    )
    for (const id of trackedIds) {
      reflect.getTurn(id).then(
        (turn) => {
          if (isMounted && !updatedIds.has(id)) setIsActive(id, isRunning(turn))
        },
        () => {},
      )
    }
    return () => {
      isMounted = false
      for (const unsubscribe of unsubscribers) unsubscribe()
    }
  }, [cache, joinedIds])

  return activeIds
}

/** Adds an id to a set or removes it. Returns the same set if nothing changes, so that React doesn't render again. */
function addOrRemoveId(ids: ReadonlySet<string>, id: string, shouldContain: boolean): ReadonlySet<string> {
  if (ids.has(id) === shouldContain) return ids
  const nextIds = new Set(ids)
  if (shouldContain) nextIds.add(id)
  else nextIds.delete(id)
  return nextIds
}
