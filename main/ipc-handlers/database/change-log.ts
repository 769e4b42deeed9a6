import { consumeChangeMoments, pruneProcessedChangeMoments } from '../../db-ops/change-feed.ts'
import { handle } from '../../ipc/requests.ts'

export function registerChangeMomentsHandlers(): void {
  // A reply that ends behind the lock screen is written all the same, and its notice makes the window ask.
  handle('db:changeMoments:consume', { locked: [] }, (limit) => consumeChangeMoments(limit))
  handle('db:changeMoments:prune', (olderThanMinutes) => {
    pruneProcessedChangeMoments(olderThanMinutes)
    return { success: true }
  })
}
