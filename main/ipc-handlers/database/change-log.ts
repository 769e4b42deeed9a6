import { consumeChangeMoments, pruneProcessedChangeMoments } from '../../db-ops/change-feed.ts'
import { handle } from '../../ipc/requests.ts'

export function registerChangeMomentsHandlers(): void {
  // An AI reply that is still being written when the journal is locked is stored all the same. The window is notified
  // of that change and sends this request, which must not fail then.
  handle('db:changeMoments:consume', { resultWhenLocked: [] }, (limit) => consumeChangeMoments(limit))
  handle('db:changeMoments:prune', (olderThanMinutes) => {
    pruneProcessedChangeMoments(olderThanMinutes)
    return { success: true }
  })
}
