import type { ReflectionTurnSnapshot } from '#shared/reflection-turn.ts'

export const isRunning = (snapshot: ReflectionTurnSnapshot | null) =>
  snapshot?.status === 'submitted' || snapshot?.status === 'streaming'

/**
 * Follows the reply in a reflection. First calls `onLatestSnapshot` with its present state, or with null if there is no
 * reply. Then calls `onUpdate` with each new state. Returns a function that stops this.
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
