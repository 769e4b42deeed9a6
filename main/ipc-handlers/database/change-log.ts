import { consumeChangeMoments, pruneProcessedChangeMoments } from '../../db-ops/change-feed.ts'
import { handle } from '../../ipc/requests.ts'

export function registerChangeMomentsHandlers(): void {
  // A reply that ends while the journal is locked is stored all the same, and its notice makes the window ask.
  handle('db:changeMoments:consume', { locked: [] }, (limit) => consumeChangeMoments(limit))
  handle('db:changeMoments:prune', (olderThanMinutes) => {
    pruneProcessedChangeMoments(olderThanMinutes)
    return { success: true }
  })
}
