import { consumeChangeMoments, pruneProcessedChangeMoments } from '../../db-ops/change-feed.ts'
import { handleWhenUnlocked } from '../../ipc/requests.ts'

export function registerChangeMomentsHandlers(): void {
  // The AI may finish a reply after the journal was locked. The reply is still stored, and the window is notified of
  // the change and sends this request. The request must not fail, so it returns an empty list.
  handleWhenUnlocked('db:changeMoments:consume', { resultWhenLocked: [] }, (limit) => consumeChangeMoments(limit))
  handleWhenUnlocked('db:changeMoments:prune', (olderThanMinutes) => {
    pruneProcessedChangeMoments(olderThanMinutes)
    return { success: true }
  })
}
