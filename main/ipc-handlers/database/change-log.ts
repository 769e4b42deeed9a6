import { consumeChangeMoments, pruneProcessedChangeMoments } from '../../db-ops/change-feed.ts'
import { handleWhenUnlocked } from '../../ipc/requests.ts'

export function registerChangeMomentsHandlers(): void {
  // If the user locks the journal while the AI is writing a reply, the reply is still stored when it is complete. The
  // window is then notified of the change and sends this request. The request must not fail, so it returns an empty
  // list.
  handleWhenUnlocked('db:changeMoments:consume', { resultWhenLocked: [] }, (limit) => consumeChangeMoments(limit))
  handleWhenUnlocked('db:changeMoments:prune', (olderThanMinutes) => {
    pruneProcessedChangeMoments(olderThanMinutes)
    return { success: true }
  })
}
