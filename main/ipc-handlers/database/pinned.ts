import { getActiveUserId } from '../../db/connection.ts'
import { getPinnedItems, getPinnedStatus, pinItem, reorderPinnedItems, unpinItem } from '../../db-ops/pinned.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handle, requireActiveUser } from '../../ipc/requests.ts'
import { pinnedReorderSchema, pinTargetSchema } from './schemas.ts'

export function registerPinnedHandlers(): void {
  handle('db:pinned:list', () => (getActiveUserId() ? getPinnedItems() : []))
  handle('db:pinned:status', (target) => {
    if (!getActiveUserId()) return { isPinned: false, pinnedId: null }
    return getPinnedStatus(parseIpcPayload('db:pinned:status', pinTargetSchema, target))
  })
  handle('db:pinned:pin', (target) => {
    requireActiveUser('Not authenticated')
    return pinItem(parseIpcPayload('db:pinned:pin', pinTargetSchema, target))
  })
  handle('db:pinned:unpin', (id) => {
    requireActiveUser('Not authenticated')
    return unpinItem(id)
  })
  handle('db:pinned:reorder', (order) => {
    requireActiveUser('Not authenticated')
    const { orderedIds } = parseIpcPayload('db:pinned:reorder', pinnedReorderSchema, order)
    return reorderPinnedItems(orderedIds)
  })
}
