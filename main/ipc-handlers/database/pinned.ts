/*
 * Handles reading, adding, removing and reordering pinned items. While the journal is locked,
 * reading shows nothing as pinned, and changes fail.
 */
import { getPinnedItems, getPinnedStatus, pinItem, reorderPinnedItems, unpinItem } from '../../db-ops/pinned.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handleWhenUnlocked } from '../../ipc/requests.ts'
import { pinnedReorderSchema, pinTargetSchema } from './schemas.ts'

export function registerPinnedHandlers(): void {
  handleWhenUnlocked('db:pinned:list', { resultWhenLocked: [] }, getPinnedItems)
  // Asking for the status takes the same target as pinning, so one schema checks both.
  handleWhenUnlocked('db:pinned:status', { resultWhenLocked: { isPinned: false, pinnedId: null } }, (target) =>
    getPinnedStatus(parseIpcPayload('db:pinned:status', pinTargetSchema, target)),
  )
  handleWhenUnlocked('db:pinned:pin', { errorWhenLocked: 'Not authenticated' }, (target) =>
    pinItem(parseIpcPayload('db:pinned:pin', pinTargetSchema, target)),
  )
  handleWhenUnlocked('db:pinned:unpin', { errorWhenLocked: 'Not authenticated' }, unpinItem)
  handleWhenUnlocked('db:pinned:reorder', { errorWhenLocked: 'Not authenticated' }, (order) => {
    // The page sends the ids in their new order, wrapped in an object.
    const { orderedIds } = parseIpcPayload('db:pinned:reorder', pinnedReorderSchema, order)
    return reorderPinnedItems(orderedIds)
  })
}
