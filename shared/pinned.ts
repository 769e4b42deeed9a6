import type { PinnedItemRow } from '#db/records/journal.ts'
import type { DayKey } from './day-key.ts'

/** What a pin points at. An entry is named by its day, so that the pin outlives a deleted and rewritten day. */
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
  /** The name of what is pinned, or the day of an entry. */
  label: string | null
}

export interface PinnedStatus {
  isPinned: boolean
  pinnedId: string | null
}
