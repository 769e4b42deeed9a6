/*
 * Types the requests for pinned items. Pinning takes a target and returns an id even if
 * `alreadyPinned` is true, whereas unpinning takes an id.
 */
import type { PinnedListItem, PinnedStatus, PinTarget } from '../pinned.ts'

export interface PinnedRequests {
  'db:pinned:list': () => PinnedListItem[]
  'db:pinned:status': (target: PinTarget) => PinnedStatus
  'db:pinned:pin': (target: PinTarget) => { id: string; alreadyPinned: boolean }
  'db:pinned:unpin': (id: string) => { success: true }
  'db:pinned:reorder': (order: { orderedIds: string[] }) => { success: true }
}
