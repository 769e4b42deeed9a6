import type { PinnedItemRow } from '#db/records/journal.ts'
import type { DayKey } from './day-key.ts'

/**
 * What the user has pinned. A pinned entry is identified by its day, so it stays pinned if the entry is deleted and
 * written again.
 */
export type PinTarget =
  | { type: 'moment'; id: string }
  | { type: 'thread'; id: string }
  | { type: 'reflection'; id: string }
  | { type: 'entry'; entryDate: DayKey }

export type PinnedListItem = Pick<
  PinnedItemRow,
  'id' | 'item_type' | 'moment_id' | 'thread_id' | 'chat_id' | 'entry_date'
> & {
  position: number
  /** The name of the pinned item. For an entry, it is the day. */
  label: string | null
}

export interface PinnedStatus {
  isPinned: boolean
  pinnedId: string | null
}
