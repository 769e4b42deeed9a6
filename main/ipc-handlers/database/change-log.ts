import { consumeChangeMoments, pruneProcessedChangeMoments } from '../../db-ops/change-feed.ts'
import { handle } from '../../ipc/requests.ts'

export function registerChangeMomentsHandlers(): void {
  handle('db:changeMoments:consume', (limit) => consumeChangeMoments(limit))
  handle('db:changeMoments:prune', (olderThanMinutes) => {
    pruneProcessedChangeMoments(olderThanMinutes)
    return { success: true }
  })
}
