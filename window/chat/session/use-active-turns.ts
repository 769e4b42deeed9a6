import { useQueryClient } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'
import { refreshChats } from '../../data/chats.ts'

const isRunning = (turn: ReflectionTurnSnapshot | null) => turn?.status === 'submitted' || turn?.status === 'streaming'

/** Those of the given reflections in which a reply is being written. */
export function useActiveTurnTracker(chatIds: string[]): ReadonlySet<string> {
  const cache = useQueryClient()
  const [active, setActive] = useState<ReadonlySet<string>>(new Set())
  const ids = chatIds.join('\0')

  useEffect(() => {
    const followed = ids ? ids.split('\0') : []
    const heardOf = new Set<string>()
    let isCurrent = true
    const note = (id: string, runs: boolean) =>
      setActive((now) => {
        if (now.has(id) === runs) return now
        const next = new Set(now)
        if (runs) next.add(id)
        else next.delete(id)
        return next
      })

    setActive((now) => {
      const left = [...now].filter((id) => followed.includes(id))
      return left.length === now.size ? now : new Set(left)
    })
    const stops = followed.map((id) =>
      reflect.onTurnUpdate(id, (turn) => {
        heardOf.add(id)
        note(id, isRunning(turn))
        // Its name and its last words have changed.
        if (!isRunning(turn)) void refreshChats(cache)
      }),
    )
    for (const id of followed) {
      reflect.getTurn(id).then(
        (turn) => isCurrent && !heardOf.has(id) && note(id, isRunning(turn)),
        () => {},
      )
    }
    return () => {
      isCurrent = false
      for (const stop of stops) stop()
    }
  }, [cache, ids])

  return active
}
