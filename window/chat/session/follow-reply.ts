import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'

export const isRunning = (snapshot: ReflectionTurnSnapshot | null) =>
  snapshot?.status === 'submitted' || snapshot?.status === 'streaming'

/**
 * Calls `onUpdate` with each new snapshot of the reply in a reflection. Before that, calls `onLatestSnapshot` with the
 * present snapshot, or with null if there is none. Returns a function that stops this.
 */
export function followReply(
  chatId: string,
  onLatestSnapshot: (snapshot: ReflectionTurnSnapshot | null) => void,
  onUpdate: (snapshot: ReflectionTurnSnapshot) => void,
): () => void {
  let isFollowing = true
  let hasUpdate = false
  const unsubscribe = reflect.onTurnUpdate(chatId, (snapshot) => {
    hasUpdate = true
    onUpdate(snapshot)
  })
  reflect.getTurn(chatId).then(
    (snapshot) => {
      // If an update has arrived first, it is newer than this snapshot.
      if (isFollowing && !hasUpdate) onLatestSnapshot(snapshot)
    },
    () => {},
  )
  return () => {
    isFollowing = false
    unsubscribe()
  }
}
