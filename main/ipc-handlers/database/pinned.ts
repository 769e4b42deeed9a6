import { getPinnedItems, getPinnedStatus, pinItem, reorderPinnedItems, unpinItem } from '../../db-ops/pinned.ts'
import { parseIpcPayload } from '../../ipc/payload.ts'
import { handle } from '../../ipc/requests.ts'
import { pinnedReorderSchema, pinTargetSchema } from './schemas.ts'

export function registerPinnedHandlers(): void {
  handle('db:pinned:list', { locked: [] }, getPinnedItems)
  handle('db:pinned:status', { locked: { isPinned: false, pinnedId: null } }, (target) =>
    getPinnedStatus(parseIpcPayload('db:pinned:status', pinTargetSchema, target)),
  )
  handle('db:pinned:pin', { refusal: 'Not authenticated' }, (target) =>
    pinItem(parseIpcPayload('db:pinned:pin', pinTargetSchema, target)),
  )
  handle('db:pinned:unpin', { refusal: 'Not authenticated' }, unpinItem)
  handle('db:pinned:reorder', { refusal: 'Not authenticated' }, (order) => {
    const { orderedIds } = parseIpcPayload('db:pinned:reorder', pinnedReorderSchema, order)
    return reorderPinnedItems(orderedIds)
  })
}
