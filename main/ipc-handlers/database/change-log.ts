import { consumeChangeMoments, pruneProcessedChangeMoments } from '../../db-ops/change-feed.ts'
import { handleWhenUnlocked } from '../../ipc/requests.ts'

export function registerChangeMomentsHandlers(): void {
  // If the journal is locked while the AI is writing a reply, the reply is still stored. The window is then notified of
  // the change and sends this request, which must not fail.
  handleWhenUnlocked('db:changeMoments:consume', { resultWhenLocked: [] }, (limit) => consumeChangeMoments(limit))
  handleWhenUnlocked('db:changeMoments:prune', (olderThanMinutes) => {
    pruneProcessedChangeMoments(olderThanMinutes)
    return { success: true }
  })
}
